import { html, nothing, render } from 'lit-html'
import { pupilCard } from '../../../class-data/kit/pupil-card'
import { seatChart } from '../../../class-data/kit/seat-chart'
import { planSeats } from '../../../class-data/shared/seat-plan'
import { chinaDateTime, chinaWeekday, clockOf, WEEKDAYS } from '../../../desktop/shared/china-time'
import { type Outcome, orThrow } from '../../../desktop/shared/outcome'
import { fields, number } from '../../../desktop/shared/read'
import { boxOf, fillBox } from '../../../page-kit/box'
import { element } from '../../../page-kit/element'
import { icon } from '../../../page-kit/icons'
import { takeNoPress } from '../../../page-kit/take-no-press'
import type {
  AttendanceConfirmationBridge,
  AttendanceConfirmationResult,
  AttendanceSnapshot,
  AttendanceSource,
} from '../../shared/confirmation-channels'
import type { LeaveDetail } from '../../shared/leave-details'
import {
  type AttendanceRosterStudent,
  type AttendanceStatus,
  attendedCount,
  LABELS,
  leaveText,
  numberGrid,
  SESSIONS,
  summary,
} from '../../shared/scheduled-attendance-model'
import { askLeave } from './leave-dialog'

declare const attendanceConfirmation: AttendanceConfirmationBridge

const STATUS = {
  present: { label: '出勤', tone: undefined },
  late: { label: '迟到', tone: 'warn' },
  leave: { label: '请假', tone: 'info' },
  absent: { label: '缺勤', tone: 'danger' },
} as const
const MANUAL_LABELS = { morning: '早间', afternoon: '午间', evening: '晚间' }

let task: AttendanceSnapshot | undefined
/** When the countdown's rest was told, by a clock that nobody can set. */
let toldAt = 0
let marks: Record<string, AttendanceStatus> = {}
let leaves: Record<string, LeaveDetail> = {}
let selected = new Set<string>()
let mode: 'numbers' | 'seats' = 'numbers'
let busy: 'submitting' | 'working' | undefined
let failure = ''
let done: { title: string; message: string; failed?: boolean; summary?: string } | undefined
let stage = ''

const page = element('page')
const dialog = element('leave') as HTMLDialogElement

const stageNow = () => {
  if (done) return 'done'
  if (!task) return 'loading'
  if (!task.session) return 'choose'
  return task.paused ? 'editor' : 'prompt'
}

/** One thing at a time; what goes wrong is told above everything else. */
async function work<Data>(
  kind: typeof busy,
  run: () => Promise<Outcome<Data>>,
  succeeded: (outcome: Outcome<Data> & { success: true }) => void,
) {
  if (busy) return
  busy = kind
  failure = ''
  draw()
  const outcome = await run().catch((): Outcome<Data> => ({ success: false, message: '操作失败，请重试' }))
  busy = undefined
  if (outcome.success) succeeded(outcome)
  else failure = outcome.message
  draw()
}

function take(snapshot: AttendanceSnapshot) {
  if (snapshot.id !== task?.id) {
    marks = { ...snapshot.draft.changes }
    leaves = { ...snapshot.draft.leaveDetails }
    selected = new Set()
    mode = snapshot.config.displayMode
    dialog.close()
  }
  task = snapshot
  toldAt = performance.now()
}

const statusOf = ({ id }: AttendanceRosterStudent): AttendanceStatus => marks[id] ?? task?.sheet.recorded[id] ?? 'present'
const leaveOf = ({ id }: AttendanceRosterStudent) => leaves[id] ?? (marks[id] ? undefined : task?.sheet.recordedLeaves[id])
const roster = () => task?.sheet.roster ?? []
const chosen = () => roster().filter(({ id }) => selected.has(id))

const labelOf = ({ number, name }: AttendanceRosterStudent) => `${number ? `座位${number}号` : '未设座位号'} ${name}`

const keep = () => attendanceConfirmation.draft({ changes: marks, leaveDetails: leaves })

function mark(status: AttendanceStatus) {
  for (const { id } of chosen()) {
    marks[id] = status
    delete leaves[id]
  }
  selected.clear()
  void work('working', keep, () => {})
}

function markLeave() {
  const targets = chosen()
  if (!task || !targets.length) return
  askLeave(dialog, {
    ...task,
    names: targets.map(({ name }) => name),
    async confirm(leave) {
      const of = <Value>(value: Value) => Object.fromEntries(targets.map(({ id }) => [id, value]))
      const next = { changes: { ...marks, ...of('leave' as const) }, leaveDetails: { ...leaves, ...of(leave) } }
      const outcome = await attendanceConfirmation.draft(next)
      if (!outcome.success) return outcome
      marks = next.changes
      leaves = next.leaveDetails
      selected.clear()
      failure = ''
      draw()
      return outcome
    },
  })
}

const selectSession = (session: (typeof SESSIONS)[number]) => {
  if (busy || session === task?.session) return
  if (Object.keys(marks).length) {
    failure = '当前有未提交标记，请先提交或关闭后重新选择时段'
    return draw()
  }
  return work('working', () => attendanceConfirmation.selectSession(session), take)
}

const submit = (source: AttendanceSource) => {
  // The countdown has ended, whatever comes of it.
  if (task && !busy) task = { ...task, left: 0 }
  const exceptions = Object.entries(marks).map(([studentId, status]) => {
    const leave = status === 'leave' ? leaves[studentId] : undefined
    return { studentId, status, ...(leave && { leave }) }
  })
  return work('submitting', () => attendanceConfirmation.submit({ source, exceptions }), complete)
}

function complete({ preview, queued, refusal, data, message }: AttendanceConfirmationResult) {
  const counts = fields(data?.summary)
  const of = (status: AttendanceStatus) => number(counts[status]) || 0
  const isOld = data?.alreadyConfirmed === true
  done = {
    title: preview ? '预览完成' : refusal ? '服务器未接受本次登记' : queued ? '已保存，等待同步' : isOld ? '本时段已登记' : '考勤已保存',
    failed: Boolean(refusal),
    message: isOld ? '本时段已由其他确认完成；如需修改，请到考勤管理中更正。' : message,
    summary: data?.summary
      ? `出勤${of('present') + of('late')}人（其中迟到${of('late')}人），请假${of('leave')}人，缺勤${of('absent')}人。`
      : undefined,
  }
  dialog.close()
  draw()
}

const dismiss = () => work('working', attendanceConfirmation.dismiss, () => {})

// What is drawn

function draw() {
  const next = stageNow()
  if (next !== stage && stage) takeNoPress()
  stage = next
  document.body.dataset.stage = stage
  const drawStage = { loading: drawLoading, choose: drawChoice, prompt: drawPrompt, editor: drawEditor, done: drawDone }[next]
  render(drawStage(), page)
  const place = page.querySelector<HTMLElement>('.students')
  if (place && place !== observed) {
    forget?.()
    observed = place
    forget = fillBox(place, drawStudents)
  } else if (place) drawStudents()
}
/** The element whose size is followed. */
let observed: HTMLElement | undefined
let forget: (() => void) | undefined

const heading = () => {
  const label = task?.session && (task.manual ? MANUAL_LABELS : LABELS)[task.session]
  return label ? `${label}考勤` : '手动考勤'
}
const className = () => task?.sheet.className || '当前班级'

const closeButton = (label = '关闭') => html`
  <button class="window-button close" aria-label=${label} title="关闭" ?disabled=${busy} @click=${dismiss}>${icon('close')}</button>`

const drawFailure = () => (failure ? html`<p class="notice danger" role="alert">${icon('warning')}${failure}</p>` : nothing)
const drawPreviewMark = () => (task?.preview ? html`<span class="pill warn">预览 · 不保存考勤</span>` : nothing)

const drawSessions = () =>
  task?.manual
    ? html`<div class="tabs sessions" role="group" aria-label="手动考勤">
        ${SESSIONS.map(
          (session, index) => html`<button aria-pressed=${session === task?.session} ?disabled=${busy}
            @click=${() => selectSession(session)}>${'早中晚'[index]}</button>`,
        )}
      </div>`
    : nothing

const drawLoading = () => html`<main class="empty"><span class="spinner"></span>正在读取班级考勤…</main>`

const drawChoice = () => html`
  <header class="title-bar handle"><h1>手动考勤</h1>${drawSessions()}${closeButton()}</header>
  <main class="choice">
    ${drawFailure()}
    <div class="empty">
      ${busy ? html`<span class="spinner"></span>` : icon('clock')}
      <h2>${busy ? '正在读取当前时段考勤…' : '未能读取当前时段考勤，可点击上方时段重试'}</h2>
      <p>${className()} · ${task?.date}</p>
    </div>
  </main>
  <footer class="buttons"><button class="button quiet" ?disabled=${busy} @click=${dismiss}>关闭</button></footer>`

function drawPrompt() {
  const away = roster().filter((student) => statusOf(student) !== 'present').length
  const now = Date.now()
  return html`
    <header class="title-bar handle">
      <h1>${heading()}</h1>
      <p>${className()} · 应到${roster().length}人</p>
      ${drawPreviewMark()} ${closeButton('关闭考勤窗口，本次不自动登记')}
    </header>
    <main class="question">
      <h2>${away ? '除已登记异常外，其余同学都到齐了吗？' : '全班同学都到齐了吗？'}</h2>
      ${drawFailure()}
      ${away && !failure ? html`<p>已有${away}名同学的请假、迟到或缺勤记录，将予以保留。</p>` : nothing}
      <div class="times">
        <div>
          <span>当前时间</span>
          <time>${chinaDateTime(now).slice(11)}</time>
          <span>${task?.date} ${WEEKDAYS[chinaWeekday(now) - 1]?.replace('周', '星期')}</span>
        </div>
        ${drawCountdown()}
      </div>
    </main>
    <footer>
      <button class="button soft" ?disabled=${busy} @click=${() => work('working', attendanceConfirmation.interact, take)}>否，还有未到</button>
      <button class="button" ?disabled=${busy} @click=${() => submit('manual_all')}>是，已经到齐</button>
      <p>点击“否”后停止倒计时；关闭窗口，本次不自动登记。</p>
    </footer>`
}

function drawCountdown() {
  const left = Math.max(0, Math.ceil(((task?.left ?? 0) - (performance.now() - toldAt)) / 1000))
  const isRunning = Boolean(task?.left) && !busy
  const words =
    busy === 'submitting'
      ? ['考勤确认状态', '正在提交', '请稍候，正在保存考勤']
      : isRunning
        ? ['距默认全勤还有', clockOf(left), '无人操作，到时默认登记全勤']
        : ['考勤确认状态', task?.config.defaultOnTimeout ? '已暂停' : '手动确认', '本次不会自动登记全勤']
  return html`<div class="countdown" role="timer" data-soon=${isRunning && left <= 30 ? '' : nothing}>
    <span>${words[0]}</span><time>${words[1]}</time><span>${words[2]}</span>
  </div>`
}

function drawEditor() {
  const counts = summary(roster(), Object.fromEntries(roster().map((student) => [student.id, statusOf(student)])))
  const tiles = [
    ['出勤（含迟到）', attendedCount(counts), ''],
    ['迟到', counts.late, 'warn'],
    ['请假', counts.leave, 'info'],
    ['缺勤', counts.absent, 'danger'],
  ] as const
  const names = chosen().map(labelOf).join('、')
  const rests = Boolean(busy) || !selected.size
  return html`
    <header class="title-bar handle">
      <div class="title">
        <h1>${heading()}</h1>
        <p>${className()} · ${task?.date}</p>
      </div>
      ${drawPreviewMark()}
      <ul class="tiles">${tiles.map(([label, count, tone]) => html`<li class="pill ${tone}">${label}<b>${count}人</b></li>`)}</ul>
      ${drawSessions()} ${closeButton()}
    </header>
    <main class="editor">
      ${drawFailure()}
      ${mode === 'numbers' ? drawExceptions() : html`<div class="students chart"></div>`}
    </main>
    <footer class="dock">
      <div class="modes">
        <div class="tabs" role="group" aria-label="标记方式">
          ${(['numbers', 'seats'] as const).map(
            (each) =>
              html`<button aria-pressed=${each === mode} @click=${() => {
                mode = each
                draw()
              }}>${each === 'numbers' ? '座位号点选' : '座位表'}</button>`,
          )}
        </div>
        <p class="chosen" role="status" title=${names}>${names ? html`已选：<b>${names}</b>` : '请选择需要标记的学生'}</p>
        <p class="hint">可连续点选多人，再统一标记状态<br>已停止自动全勤</p>
      </div>
      ${mode === 'numbers' ? html`<div class="students number-board"></div>` : nothing}
      <div class="actions">
        <button class="button mark warn" ?disabled=${rests} @click=${() => mark('late')}>迟到</button>
        <button class="button mark info" ?disabled=${rests} @click=${markLeave}>请假</button>
        <button class="button mark danger" ?disabled=${rests} @click=${() => mark('absent')}>缺勤</button>
        <button class="button soft" ?disabled=${rests} @click=${() => mark('present')}>恢复出勤</button>
        <button class="button quiet" ?disabled=${rests} @click=${() => {
          selected.clear()
          draw()
        }}>撤销选择</button>
        <span class="grow"></span>
        <button class="button quiet" ?disabled=${busy} @click=${dismiss}>关闭</button>
        <button class="button" ?disabled=${busy} @click=${() => submit('manual_exceptions')}>${busy === 'submitting' ? '正在提交' : '确认提交'}</button>
      </div>
    </footer>`
}

function drawExceptions() {
  const away = roster().filter((student) => statusOf(student) !== 'present')
  if (!away.length) return html`<p class="empty">${icon('people')}<b>先点底部座位号，再选择迟到、请假或缺勤。</b></p>`
  return html`
    <h2>异常学生</h2>
    <ul class="exceptions scroll">
      ${away.map((student) => {
        const { label, tone } = STATUS[statusOf(student)]
        const length = statusOf(student) === 'leave' && leaveText(leaveOf(student))
        return html`<li data-tone=${tone ?? nothing}><b>${student.name}</b>
          <span>${student.number ? `座位${student.number}号` : '未设座位号'} · ${label}${length ? ` · ${length}` : ''}</span></li>`
      })}
    </ul>`
}

function press({ id }: AttendanceRosterStudent) {
  if (!selected.delete(id)) selected.add(id)
  draw()
}

/** Draws who can be chosen, in the room that there is. */
function drawStudents() {
  if (!observed?.isConnected) return
  const box = boxOf(observed)
  if (box.width <= 0) return
  render(mode === 'numbers' ? drawBoard(observed.clientWidth) : drawSeats(box), observed)
}

function drawBoard(width: number) {
  const { students, columns } = numberGrid(roster(), width)
  return html`<div class="numbers" style="--columns: ${columns}">${students.map((student) =>
    drawStudent(student, { name: student.number.padStart(2, '0'), number: student.duplicateNumber ? student.name : '' }),
  )}</div>`
}

function drawSeats(box: { width: number; height: number }) {
  const seated = roster().filter(({ row, col }) => row && col)
  const plan = seated.length
    ? planSeats(
        task?.sheet.seatLayout,
        roster().map((who) => ({ who, row: who.row, col: who.col })),
      )
    : undefined
  if (!plan) return html`<p class="empty">${icon('seats')}<b>本班暂无座位表，请使用下方“座位号点选”。</b></p>`
  const { unseated } = plan
  const below = unseated.length ? 76 : 0
  const card = (student: AttendanceRosterStudent) => drawStudent(student, { name: student.name, number: student.number })
  return html`
    ${seatChart(plan, { box: { width: box.width, height: box.height - below }, card })}
    ${unseated.length ? html`<div class="unseated"><span>未设置座位：</span>${unseated.map(card)}</div>` : nothing}`
}

function drawStudent(student: AttendanceRosterStudent, words: { name: string; number: string }) {
  const { label, tone } = STATUS[statusOf(student)]
  return pupilCard({
    ...words,
    ...(student.number ? {} : { name: student.name }),
    note: mode === 'seats' && tone ? label : '',
    tone,
    title: labelOf(student),
    label: `${labelOf(student)} ${label}`,
    chosen: selected.has(student.id),
    press: () => press(student),
  })
}

const drawDone = () => html`
  <main class="done">
    <span class="sign" ?data-failed=${done?.failed}>${icon(done?.failed ? 'warning' : 'check')}</span>
    <h1>${done?.title}</h1>
    ${done?.message === done?.title ? nothing : html`<p>${done?.message}</p>`}
    ${done?.summary ? html`<p>${done.summary}</p>` : nothing}
    ${drawFailure()}
    <button class="button" ?disabled=${busy} @click=${dismiss}>完成，关闭窗口</button>
  </main>`

// The start

async function start() {
  take(orThrow(await attendanceConfirmation.context()))
  draw()
  // A hidden window draws no frames, so that there is none to wait for.
  const ready = orThrow(await attendanceConfirmation.ready())
  take(ready)
  if (!ready.session) await selectSession(ready.suggestedSession)
  draw()
}

attendanceConfirmation.onComplete(complete)
attendanceConfirmation.onPaused((snapshot) => {
  take(snapshot)
  draw()
})
draw()
start().catch(({ message }: Error) => {
  task = undefined
  done = { title: '暂时无法发起考勤', message, failed: true }
  draw()
})
setInterval(() => stage === 'prompt' && draw(), 1000)
