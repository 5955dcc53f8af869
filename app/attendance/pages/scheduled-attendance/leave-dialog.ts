import { html, nothing, render } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { chinaClock } from '../../../desktop/shared/china-time'
import type { Outcome } from '../../../desktop/shared/outcome'
import { chooseByKey } from '../../../page-kit/arrow-keys'
import { timeOfDay } from '../../../page-kit/time-of-day'
import { type AttendanceSheet, versionFor } from '../../shared/attendance-sheet'
import { dayLeave, hourLeave, type LeaveDetail, leaveText, normalizeLeave, periodLeave } from '../../shared/leave-details'
import { timeMinutes } from '../../shared/scheduled-attendance-model'

type Unit = LeaveDetail['unit']

const UNITS: Record<Unit, string> = { period: '按课时', hour: '按小时', day: '按天', minute: '自定义时间' }
const COUNTED = {
  period: { title: '课时数量', one: '节课', quick: [1, 2, 3, 4] },
  hour: { title: '小时数量', one: '小时', quick: [1, 2, 3, 4] },
  day: { title: '请假天数', one: '天', quick: [1, 2, 3, 7] },
}

export interface LeaveRequest {
  names: string[]
  sheet: AttendanceSheet
  date: string
  preview: boolean
  /** Stores the leave; the dialog stays open when that fails. */
  confirm(leave: LeaveDetail): Promise<Outcome>
}

/** Asks for how long somebody is on leave. */
export function askLeave(dialog: HTMLDialogElement, { names, sheet, date, preview, confirm }: LeaveRequest): void {
  const { periods } = sheet
  const now = chinaClock(Date.now())
  const next = periods.findIndex(({ endTime }) => endTime > now)
  let unit: Unit = 'hour'
  let count = 1
  let period = Math.max(0, next)
  let [start, end] = [now, now]
  let refusal = ''
  let busy = false

  const most = () => (unit === 'period' ? Math.min(30, periods.length - period) : unit === 'day' ? 366 : 23)

  /** The leave that was entered. Throws, in words for people, when there can be no such leave. */
  function leave(): LeaveDetail {
    if (unit === 'period') return periodLeave(periods, period, count)
    if (unit === 'hour') return hourLeave(start, count)
    if (unit === 'day') return dayLeave(date, count)
    return normalizeLeave({ unit, startTime: start, endTime: end, durationMinutes: Number(timeMinutes(end)) - Number(timeMinutes(start)) })
  }

  function attempt(): { leave?: LeaveDetail; problem: string } {
    try {
      return { leave: leave(), problem: '' }
    } catch (error) {
      return { problem: (error as Error).message }
    }
  }

  async function submit(event: Event) {
    event.preventDefault()
    const { leave, problem } = attempt()
    refusal = problem
    if (leave && !busy) {
      busy = true
      draw()
      const outcome = await confirm(leave)
      busy = false
      if (outcome.success) return dialog.close()
      refusal = outcome.message
    }
    draw()
  }

  /** Changes something, after which an old refusal counts no more. */
  const change = (apply: () => void) => {
    apply()
    refusal = ''
    draw()
  }

  const chooseUnit = (next: Unit) =>
    change(() => {
      if (next !== unit) count = 1
      unit = next
    })

  const entered = ({ target }: Event) => (target as HTMLInputElement).value

  function draw() {
    const { leave, problem } = attempt()
    const isMinute = unit === 'minute'
    const tooNew = !preview && sheet.leaveDetailVersion < versionFor({ unit })
    const hint =
      refusal ||
      (!isMinute && problem) ||
      (tooNew ? '当前服务器尚未支持此类请假时长保存；可先保留本机标记，配套接口更新后再提交。' : '') ||
      (leave ? `${leaveText(leave)}${unit === 'day' ? '（含起止日期）' : ''}` : '请假将记录所选起止时间和分钟数。')
    const times = leave && leave.unit !== 'day' ? leave : { startTime: start, endTime: isMinute ? end : '' }
    render(
      html`
        <h2 id="leaveTitle">请假时长</h2>
        <p>为 ${names.join('、')} 设置请假时间</p>
        <form @submit=${submit}>
          <div class="tabs" role="group" aria-label="请假方式" @keydown=${chooseByKey}>
            ${(Object.keys(UNITS) as Unit[]).map(
              (each) => html`<button type="button" aria-pressed=${each === unit} ?disabled=${each === 'period' && !periods.length}
                @click=${() => chooseUnit(each)}>${UNITS[each]}</button>`,
            )}
          </div>
          ${
            unit === 'period'
              ? html`<label class="field"><span>开始课时</span>
                  <select class="input" @change=${(event: Event) =>
                    change(() => {
                      period = Number(entered(event))
                      count = Math.min(count, most())
                    })}>
                    ${periods.map(
                      ({ label, startTime, endTime }, index) =>
                        html`<option value=${index} .selected=${live(index === period)}>${label} ${startTime}—${endTime}</option>`,
                    )}
                  </select></label>`
              : nothing
          }
          ${isMinute ? nothing : drawCount(COUNTED[unit as keyof typeof COUNTED])}
          <div class="range">
            ${
              unit === 'day'
                ? [
                    entry('开始日期', leave?.unit === 'day' ? leave.startDate : date),
                    entry('结束日期', leave?.unit === 'day' ? leave.endDate : ''),
                  ]
                : [
                    entry('开始时间', times.startTime, unit !== 'period' && ((value) => (start = value))),
                    entry('结束时间', times.endTime, isMinute && ((value) => (end = value))),
                  ]
            }
          </div>
          <p class="hint" role="status" data-tone=${refusal || (!isMinute && problem) ? 'danger' : tooNew ? 'warn' : nothing}>${hint}</p>
          <div class="buttons">
            <button class="button quiet" type="button" @click=${() => dialog.close()}>取消</button>
            <button class="button" ?disabled=${busy || (!isMinute && !leave)}>确认请假时长</button>
          </div>
        </form>`,
      dialog,
    )
  }

  function drawCount({ title, one, quick }: (typeof COUNTED)[keyof typeof COUNTED]) {
    const set = (value: number) => change(() => (count = Math.max(1, Math.min(most(), Math.round(value) || 1))))
    return html`<div class="count">
      <label class="field"><span>${title}</span>
        <input class="input numbers" type="number" inputmode="numeric" min="1" max=${most()} .value=${live(String(count))}
          @change=${(event: Event) => set(Number(entered(event)))}></label>
      <div class="tabs" role="group" aria-label=${title}>
        ${quick.map(
          (value) => html`<button type="button" aria-pressed=${value === count} ?disabled=${value > most()}
            @click=${() => set(value)}>${value}${one}</button>`,
        )}
      </div>
    </div>`
  }

  /** An entry without `take` only shows what follows from the others. */
  const entry = (label: string, value: string, take?: false | ((value: string) => void)) => html`
    <div class="field"><span>${label}</span>
      ${take ? timeOfDay(value, (next) => change(() => take(next)), { label }) : html`<output class="numbers">${value || '—'}</output>`}
    </div>`

  draw()
  dialog.setAttribute('aria-labelledby', 'leaveTitle')
  dialog.showModal()
}
