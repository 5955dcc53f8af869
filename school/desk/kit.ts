import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { chinaDateTime, chinaWeekday, WEEKDAYS } from '../../app/desktop/shared/china-time'
import type { Frame } from '../gateway'
import type { Features } from '../ground'
import type { DeskClass } from './state'

/** The tabs of the desk; those of one group stand together. */
export const GROUPS = ['消息', '课堂', '班级', '同学', '教室电脑'] as const

export interface Tab {
  group: (typeof GROUPS)[number]
  title: string
  view(schoolClass: DeskClass): unknown
}

export const tabs: Tab[] = []
export const requests: ((schoolClass: DeskClass) => unknown)[] = []

/** Gives a feature a tab of the desk. */
export const addTab = (tab: Tab) => void tabs.push(tab)

/** Draws what waits for the teacher's answer, whatever tab is open. */
export const addRequest = (view: (schoolClass: DeskClass) => unknown) => void requests.push(view)

const hearers: ((frame: Frame, classId: number) => void)[] = []
const heard = new Map<number, number>()

/** Hears what classrooms say to teachers' browsers, each frame once. */
export const hearClassrooms = (hear: (frame: Frame, classId: number) => void) => void hearers.push(hear)

/** The page calls it whenever anything of the school has changed. */
export function hearClassroom({ id, teacherLink }: DeskClass): void {
  for (const { number, frame } of teacherLink) {
    if (number <= (heard.get(id) ?? 0)) continue
    heard.set(id, number)
    for (const hear of hearers) hear(frame, id)
  }
}

/** Draws the desk again. The page sets it. */
export const desk = { draw() {}, trouble: '' }

/** An event's handler that changes something the desk shows. */
export function change(run: () => void) {
  return () => {
    run()
    desk.draw()
  }
}

type Remote<Operations> = {
  [Name in keyof Operations]: Operations[Name] extends (...said: infer Said) => unknown ? (...said: Said) => Promise<void> : never
}

type RemoteSchool = { [Name in keyof Features]: Remote<Features[Name]> }

/** What tests can do with the school, the desk does by the same names: `school.duty.change(1, '扫地', '丁诺', id)`. */
export const school: RemoteSchool = new Proxy({} as RemoteSchool, {
  get: (_, feature) =>
    new Proxy(
      {},
      {
        get:
          (_, operation) =>
          (...said: unknown[]) =>
            act(`/desk/${String(feature)}/${String(operation)}`, said),
      },
    ),
})

async function act(path: string, said: unknown[]) {
  try {
    const reply = await fetch(path, { method: 'POST', body: JSON.stringify(said) })
    desk.trouble = reply.ok ? '' : (await reply.json()).message
  } catch {
    desk.trouble = '学校服务器没有应答，请稍后再试'
  }
  desk.draw()
}

/** Buttons of which one is chosen. */
export const choices = <Name extends string | number>(names: Record<Name, string>, chosen: Name, pick: (name: Name) => void) =>
  Object.entries<string>(names).map(
    ([name, label]) =>
      html`<button type="button" aria-pressed=${name === String(chosen)} @click=${change(() => pick(name as Name))}>${label}</button>`,
  )

export const picker = (label: string, value: string, options: string[], pick: (chosen: string) => void): TemplateResult => html`
  <select aria-label=${label} @change=${(event: Event) => pick((event.target as HTMLSelectElement).value)}>
    ${options.map((option) => html`<option .selected=${live(option === value)}>${option}</option>`)}
  </select>
`

/** A table of the school week. */
export function week(rows: { name: string; note?: string }[], cell: (day: number, row: string) => unknown) {
  const today = chinaWeekday(Date.now())
  const days = WEEKDAYS.slice(0, 5).map((label, index) => ({ label, day: index + 1, tone: index + 1 === today ? 'today' : '' }))
  return html`
    <table>
      <thead>
        <tr><th></th>${days.map(({ label, tone }) => html`<th class=${tone}>${label}</th>`)}</tr>
      </thead>
      <tbody>
        ${rows.map(
          ({ name, note }) => html`
            <tr>
              <th>${name}${note ? html`<small>${note}</small>` : nothing}</th>
              ${days.map(({ day, tone }) => html`<td class=${tone}>${cell(day, name)}</td>`)}
            </tr>
          `,
        )}
      </tbody>
    </table>
  `
}

/** The class as it sits. The note that `describe` gives stands under a pupil's name. */
export const seatPlan = (
  { seats }: DeskClass,
  describe: (name: string, number: string) => { note: string; tone?: string; pressed?: boolean },
  press: (name: string) => void,
): TemplateResult => html`
  <div class="podium">讲台</div>
  <div class="seats">
    ${seats.map(({ name, number, row, col }) => {
      const { note, tone = '', pressed = false } = describe(name, number)
      const place = `grid-area: ${row} / ${col + (col > 2 ? 1 : 0) + (col > 6 ? 1 : 0)}`
      return html`
        <button class=${tone} style=${place} aria-pressed=${pressed} @click=${change(() => press(name))}>
          <b>${name}</b><small>${note}</small>
        </button>
      `
    })}
  </div>
`

/** With seconds: people watch how fast it goes. */
export const clock = (at: number) => chinaDateTime(at).slice(11)
