import { html } from 'lit-html'
import { addTab, school } from './kit'

addTab({
  group: '同学',
  title: '违纪',
  view: ({ id: classId, violations }) =>
    violations.length
      ? html`<ul class="rows">
          ${violations.map(
            ({ id, name, type, severity, date, points, operatorCode }) => html`
              <li>
                <div class="grow"><b>${name}</b>
                  <p>${type}，${severity}，${date}${points ? `，扣 ${points} 分` : ''}，操作码 ${operatorCode}</p></div>
                <button class="button quiet" @click=${() => school.violations.withdraw(id, classId)}>撤销</button>
              </li>
            `,
          )}
        </ul>`
      : html`<p class="faint">教室还没有登记违纪。</p>`,
})
