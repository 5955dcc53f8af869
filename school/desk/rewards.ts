import { html } from 'lit-html'
import { addTab, change, choices, school, seatPlan } from './kit'

const VALUES = { '5': '奖励 5 分', '10': '奖励 10 分', '-3': '扣 3 分' }
const REASONS = { '5': '课堂发言积极，思路清楚', '10': '主动帮助同学整理图书角', '-3': '自习课大声说话' }

let value: keyof typeof VALUES = '5'
let showRanking = true

addTab({
  group: '同学',
  title: '积分奖励',
  view: (own) => html`
    <div class="row">
      <div class="tabs" role="group" aria-label="奖励">
        ${choices(VALUES, value, (chosen) => {
          value = chosen
        })}
      </div>
      <label class="check switch">
        <input type="checkbox" .checked=${showRanking} @change=${change(() => {
          showRanking = !showRanking
        })} /><span>带排行榜</span>
      </label>
      <p class="faint">点一位同学，全班大屏马上看到。</p>
    </div>
    ${seatPlan(
      own,
      (name) => ({ note: `${own.points.totals[name]} 分` }),
      (name) => school.rewards.celebrate(name, Number(value), { reason: REASONS[value], showRanking }, own.id),
    )}
  `,
})
