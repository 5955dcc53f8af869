import { html } from 'lit-html'
import type { Attendance } from '../features/attendance'
import { addTab, choices, school, seatPlan } from './kit'

const AWAY = { leave: '请假', absent: '缺勤' }

let marking: keyof typeof AWAY = 'leave'

addTab({
  group: '同学',
  title: '考勤',
  view(own) {
    const stateOf = (name: string): Attendance => own.attendance.find((other) => other.name === name)?.state ?? 'present'
    const describe = (name: string, number: string) => {
      const state = stateOf(name)
      return state === 'present' ? { note: `${number} 号` } : { note: AWAY[state], tone: state }
    }
    const press = (name: string) => school.attendance.mark(name, stateOf(name) === marking ? 'present' : marking, undefined, own.id)
    return html`
      <div class="row">
        <div class="tabs" role="group" aria-label="标记为">
          ${choices(AWAY, marking, (chosen) => {
            marking = chosen
          })}
        </div>
        <p class="faint">点一位同学标为${AWAY[marking]}，再点一次表示已到校。</p>
      </div>
      ${seatPlan(own, describe, press)}
    `
  },
})
