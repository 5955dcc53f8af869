import { html } from 'lit-html'
import { addTab, choices, school, seatPlan } from './kit'

const VALUES = { '1': '加 1 分', '5': '加 5 分', '-1': '扣 1 分' }

let value: keyof typeof VALUES = '1'

addTab({
  group: '同学',
  title: '积分',
  view: (own) => html`
    <div class="row">
      <div class="tabs" role="group" aria-label="每次">
        ${choices(VALUES, value, (chosen) => {
          value = chosen
        })}
      </div>
      <p class="faint">点一位同学${VALUES[value]}。</p>
    </div>
    ${seatPlan(
      own,
      (name) => ({ note: `${own.points.totals[name]} 分` }),
      (name) => school.points.give(name, Number(value), own.id),
    )}
    <ul class="list">
      ${[...own.points.fromClassroom]
        .reverse()
        .map(
          ({ student_name, points, reason, operatorCode }) =>
            html`<li>教室登记：${student_name} ${points > 0 ? '+' : ''}${points} 分，${reason}，操作码 ${operatorCode}</li>`,
        )}
      ${own.pets.exchanges.map(({ name, item }) => html`<li>积分兑换：${name}换了“${item}”</li>`)}
    </ul>
  `,
})
