import { html } from 'lit-html'
import type { Attendance } from '../features/attendance'
import { addTab, choices, school, seatPlan } from './kit'

const STATES = { present: '已到', late: '迟到', leave: '请假', absent: '缺勤' }
const { present, ...EXCEPTIONS } = STATES

let marking: keyof typeof EXCEPTIONS = 'leave'

addTab({
  group: '同学',
  title: '考勤',
  view(own) {
    const stateOf = (name: string): Attendance | undefined => own.attendance.find((other) => other.name === name)?.state
    const describe = (name: string, number: string) => {
      const state = stateOf(name)
      return state ? { note: STATES[state], tone: state } : { note: `${number} 号` }
    }
    const press = (name: string) => school.attendance.mark(name, stateOf(name) === marking ? 'present' : marking, undefined, own.id)
    const fromClassroom = own.attendance.filter(({ operatorCode }) => operatorCode)
    return html`
      <div class="row">
        <div class="tabs" role="group" aria-label="标记为">
          ${choices(EXCEPTIONS, marking, (chosen) => {
            marking = chosen
          })}
        </div>
        <p class="faint">点一位同学标为${STATES[marking]}，再点一次表示${present}。</p>
      </div>
      ${seatPlan(own, describe, press)}
      <ul class="list">
        ${fromClassroom.map(({ name, state, operatorCode }) => html`<li>教室登记：${name} ${STATES[state]}，操作码 ${operatorCode}</li>`)}
      </ul>
    `
  },
})
