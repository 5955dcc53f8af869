import { html, nothing, render } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { failure, type Outcome } from '../../../desktop/shared/outcome'
import { element } from '../../../page-kit/element'
import { icon } from '../../../page-kit/icons'
import { nameLines, nameWidth } from '../../../page-kit/name-width'
import { takeNoPress } from '../../../page-kit/take-no-press'
import type { HygieneConfirmationBridge, HygieneConfirmationResult, HygieneSnapshot } from '../../shared/channels'
import { type DutyStudent, elapsed, LABELS } from '../../shared/hygiene-confirmation-model'

declare const hygieneConfirmation: HygieneConfirmationBridge

const NOTE_REST_MS = 250

let task: HygieneSnapshot | undefined
let absent = new Set<string>()
let note = ''
/** When the cleaning began, by a clock that nobody can set; nothing before that. */
let began: number | undefined
let result: HygieneConfirmationResult | undefined
let problem = ''
let busy = false
/** Marks are stored one after the other, in the order in which they were made. */
let saving: Promise<unknown> = Promise.resolve()
let noteTimer = 0

const page = element('page')

const participation = () => ({
  absentStudentIds: (task?.students ?? []).map(({ id }) => id).filter((id) => absent.has(id)),
  participationNote: note,
})

/** Whatever fails is told; the next success takes that away. */
async function tell<Data>(outcome: Promise<Outcome<Data>>): Promise<(Outcome<Data> & { success: true }) | undefined> {
  const told = await outcome.catch((): Outcome<Data> => failure('操作失败，请重试'))
  problem = told.success ? '' : told.message
  draw()
  return told.success ? told : undefined
}

function save(): void {
  clearTimeout(noteTimer)
  if (result || began === undefined) return
  saving = saving.then(() => tell(hygieneConfirmation['save-participation'](participation())))
}

function toggle({ id }: DutyStudent): void {
  if (!absent.delete(id)) absent.add(id)
  draw()
  save()
}

function write({ target }: Event): void {
  note = (target as HTMLInputElement).value
  clearTimeout(noteTimer)
  noteTimer = window.setTimeout(save, NOTE_REST_MS)
}

async function confirm(): Promise<void> {
  if (busy || result) return
  busy = true
  problem = ''
  clearTimeout(noteTimer)
  draw()
  await saving
  const confirmed = await tell(hygieneConfirmation.submit({ ...participation(), confirmed: true }))
  busy = false
  if (confirmed) {
    result = confirmed
    takeNoPress()
  }
  draw()
}

const dismiss = () => tell(hygieneConfirmation.dismiss())

const cleaning = () => result?.cleaning ?? (began === undefined ? 0 : performance.now() - began)

function draw(): void {
  const students = task?.students ?? []
  const columns = students.length <= 3 ? Math.max(1, students.length) : students.length <= 6 ? 3 : 4
  const state = !result ? '未完成' : result.preview ? '预览完成' : '已完成'
  const hint = !result ? '打扫完毕后，请点击下方按钮' : result.queued ? '已在本机确认，等待同步' : '感谢值日生的辛勤打扫'
  document.body.dataset.done = String(Boolean(result))
  // The names need the room.
  const isCrowded = students.length > 8
  render(
    html`
      <header class="board" ?data-crowded=${isCrowded}>
        <div class="grow">
          <p>${LABELS[task?.session ?? 'evening']}卫生打扫</p>
          <h1>${result ? '卫生打扫已完成' : html`请值日生开始${isCrowded ? nothing : html`<br>`}打扫卫生`}</h1>
        </div>
        <div class="elapsed" role="timer">
          <span>${result ? '打扫用时' : '已进行'} · 分钟 : 秒</span>
          <time>${elapsed(cleaning())}</time>
        </div>
        ${task?.preview && !result ? html`<button class="button soft" @click=${dismiss}>退出预览</button>` : nothing}
      </header>
      <p class="state" role="status"><b>${state}</b>${hint}${task?.preview ? html`<span class="pill warn">效果预览 · 不保存真实记录</span>` : nothing}</p>
      <ul class="duty" aria-label="今日值日生" style="--columns: ${columns}">
        ${students.map(drawStudent)}
      </ul>
      <footer>
        ${
          absent.size && !result
            ? html`<label class="note"><span>未打扫 ${absent.size}人 · 备注（可选）</span>
                <input class="input" aria-label="未打扫备注" placeholder="备注（可留空）" maxlength="500" autocomplete="off"
                  .value=${live(note)} @input=${write}></label>`
            : nothing
        }
        ${problem ? html`<p class="notice danger" role="alert">${icon('warning')}${problem}</p>` : nothing}
        ${result ? html`<p class="message">${result.message}</p>` : nothing}
        ${
          result || (!task && problem)
            ? html`<button class="button wide" @click=${dismiss}>关闭窗口</button>`
            : html`<button class="button wide" ?disabled=${busy || began === undefined} @click=${confirm}>${busy ? '正在保存…' : '确定打扫完毕'}</button>`
        }
      </footer>`,
    page,
  )
}

function drawStudent(student: DutyStudent) {
  const { id, name, areas } = student
  const isAbsent = absent.has(id)
  const places = areas.join('、')
  const lines = nameLines(name)
  return html`<li>
    <label class="check switch" ?data-absent=${isAbsent}>
      <span class="who">
        <b style="--width: ${Math.max(3, ...lines.map(nameWidth))}; --lines: ${lines.length}">${lines[0]}${lines[1] ? html`<br>${lines[1]}` : nothing}</b>
        <small style="--width: ${Math.max(1, nameWidth(places))}" title=${places}>${places}</small>
      </span>
      <span class="did">
        <input type="checkbox" role="switch" aria-label="${name}未打扫" .checked=${live(isAbsent)} ?disabled=${Boolean(result) || busy}
          @change=${() => toggle(student)}>
        ${isAbsent ? html`<small>未打扫</small>` : nothing}
      </span>
    </label>
  </li>`
}

function take(snapshot: HygieneSnapshot): void {
  task = snapshot
  absent = new Set(snapshot.absentStudentIds)
  note = snapshot.participationNote
}

async function start(): Promise<void> {
  const known = await tell(hygieneConfirmation.context())
  if (!known) return
  take(known)
  draw()
  // A hidden window draws no frames, so that there is none to wait for.
  const ready = await tell(hygieneConfirmation.ready())
  if (ready) began = performance.now() - ready.cleaning
  else task = undefined
  draw()
}

draw()
void start()
setInterval(() => !result && draw(), 1000)
