import { render } from 'lit-html'
import { followOwnClass } from '../../../connection/kit/own-class'
import type { Outcome } from '../../../desktop/shared/outcome'
import { ask, follow, hasChannels, tell } from '../../../page-kit/channels'
import { askConfirm } from '../../../page-kit/dialogs'
import { element } from '../../../page-kit/element'
import {
  clockWithSeconds,
  config,
  create,
  EXTENSION_MINUTES,
  type ExamConfig,
  type ExamSession,
  extend,
  presets,
  snapshot,
} from '../../shared/exam-display-model'
import {
  type ExamDisplayRecord,
  type ExamDraft,
  followMoves,
  MOST_MODES,
  nameClass,
  newRecord,
  readDraft,
  readRecord,
  recordKey,
  writeRecord,
} from '../../shared/exam-record'
import { createBigScreen } from './big-screen'
import { createExamCamera, isActive } from './exam-camera'
import { type SetupActions, setupView } from './setup-view'

// An exam is counted by this PC alone: it needs no network, and goes on while the page, the window or the client is away.

/** How long the big screen stays after an exam. By then the papers are collected, and the class gets its screen back. */
const SHOWN_AFTERWARDS_MS = 10 * 60_000

/** Undefined until it is known whose exam this is. */
let classId: string | undefined
let className = ''
let record: ExamDisplayRecord = newRecord()
/** The exam that the form would make, while a teacher looks at its screen in advance. */
let preview: ExamSession | undefined
let isOnScreen = false
/** Since when the big screen says that the exam is over, by a clock that nobody can set. */
let endedAt: number | undefined
/** Undefined until the main process has told. */
let clockMoves: number | undefined
let isUnsaved = false
let feedback = ''

const page = element('exam')
const camera = createExamCamera(draw)

function change(changes: Partial<ExamDisplayRecord>): void {
  record = { ...record, ...changes }
  persist()
  tellHeld()
  draw()
}

/** Tells the client of the exam, so that the class is left in peace until its end, wherever this page is by then. */
function tellHeld(): void {
  if (!hasChannels || !classId) return
  const { session } = record
  tell('exam-held', session && session.endedAt === null ? { classId, startAt: session.startAt, endAt: session.endAt } : null)
}

function followClock(moves: number): void {
  clockMoves = moves
  if (classId !== undefined && record.clockMoves !== moves) change(followMoves(record, moves, Date.now()))
}

/** Makes a change in the exam that is held now, too. */
function changeSession(changes: Partial<ExamConfig>): void {
  if (!record.session) return
  const next = { ...record.session, ...changes }
  // While somebody types, a value may not be complete yet.
  if (config(next).success) record = { ...record, session: next }
}

function persist(): boolean {
  try {
    localStorage.setItem(recordKey(classId ?? ''), writeRecord(record))
    isUnsaved = false
  } catch (error) {
    console.warn('[exam] not saved:', error)
    isUnsaved = true
    feedback = '本机保存失败，关闭页面后可能无法恢复，请先保持页面打开。'
  }
  return !isUnsaved
}

function bindClass(next: { classId: string; className: string }): void {
  className = next.className || className
  if (next.classId !== classId) {
    closeQuestion()
    if (isOnScreen) back()
    camera.stop()
    if (classId !== undefined) persist()
    classId = next.classId
    className = next.className
    feedback = ''
    record = load(recordKey(classId))
    if (clockMoves !== undefined) followClock(clockMoves)
    tellHeld()
  }
  if (className && (!record.draft.room || record.className !== className)) {
    record = nameClass(record, className)
    persist()
  }
  draw()
}

function load(key: string): ExamDisplayRecord {
  const stored = localStorage.getItem(key)
  if (!stored) return newRecord()
  try {
    const { hadOldColours, ...found } = readRecord(stored)
    if (hadOldColours) keepOldColours(`${key}.before-palette-v2`, stored)
    return found
  } catch (error) {
    console.warn('[exam]', key, error)
    feedback = '本机考试记录无法读取，请重新设置本场考试。'
    return newRecord()
  }
}

function keepOldColours(key: string, stored: string): void {
  try {
    if (localStorage.getItem(key) === null) localStorage.setItem(key, stored)
  } catch {
    feedback = '旧考试配色备份未完成，请保留当前页面并检查本机存储空间。'
  }
}

const plan = (now = Date.now()) => create({ stage: record.stage, ...record.draft }, { now, ...record.draft })

/** The result of an outcome. A failure shows its message and gives undefined. */
function accepted<Result>(outcome: Outcome<{ result: Result }>): Result | undefined {
  if (outcome.success) return outcome.result
  feedback = outcome.message
  draw()
  return undefined
}

function say(text: string): void {
  feedback = text
  draw()
}

/** Asks, and tells whether the answer is still about the same class. */
async function agreed(title: string, text: string, moved: string): Promise<boolean> {
  const asked = classId
  if (!(await askConfirm(text, { title, yes: '确认' }))) return false
  if (asked === classId) return true
  if (moved) say(moved)
  return false
}

function closeQuestion(): void {
  for (const dialog of document.querySelectorAll('dialog')) dialog.close()
}

/** Fields that change the exam that is held, as its theme does. The others are for the next one. */
const OF_SESSION = [
  'roomNumber',
  'showRoomNumber',
  'candidatePrefix',
  'showCandidatePrefix',
  'paperPages',
  'showPaperPages',
  'answerCardPages',
  'showAnswerCardPages',
] as const satisfies readonly (keyof ExamDraft & keyof ExamConfig)[]

const setup: SetupActions = {
  chooseStage(stage) {
    const preset = presets.find(({ id }) => id === `${stage}-1`)
    record = { ...record, stage }
    if (preset) setup.choosePreset(preset)
    else change({ selected: '' })
  },
  choosePreset({ id, subject, duration }) {
    change({ selected: id, draft: { ...record.draft, subject, duration: String(duration) } })
  },
  loadMode: (mode) => change({ selected: mode.id, draft: readDraft({ ...mode }) }),
  async deleteMode({ id, name }) {
    if (!(await agreed('删除自定义模式', `确定删除“${name}”？`, ''))) return
    change({ customModes: record.customModes.filter((mode) => mode.id !== id) })
  },
  async saveMode() {
    const exam = accepted(config(record.draft))
    if (!exam) return
    const same = record.customModes.find(({ name, subject }) => name === exam.name && subject === exam.subject)
    if (same && !(await agreed('更新自定义模式', '已有同名科目模式，是否用当前设置更新？', '班级已切换，请重新保存。'))) return
    if (!same && record.customModes.length >= MOST_MODES) return say('本机每班最多保存30个模式，请先删除不用的模式')
    const id = same?.id ?? `custom-${Date.now()}-${Math.random().toString(36).slice(2, 12)}`
    const mode = { ...exam, stage: 'custom' as const, id }
    const customModes = same ? record.customModes.map((each) => (each.id === id ? mode : each)) : [...record.customModes, mode]
    record = { ...record, customModes, stage: 'custom', selected: id }
    if (persist()) feedback = '自定义考试模式已保存到本机。'
    draw()
  },
  edit(changes) {
    feedback = ''
    const draft = { ...record.draft, ...changes }
    if (changes.theme) changeSession({ theme: changes.theme })
    if (OF_SESSION.some((key) => key in changes)) changeSession(Object.fromEntries(OF_SESSION.map((key) => [key, draft[key]])))
    change({ draft })
  },
  async start() {
    if (!accepted(plan())) return
    const isHeld = record.session && snapshot(record.session, Date.now()).status !== 'ended'
    const question = '当前已有一场考试正在计时，确认结束当前考试并开启新的一场？'
    if (isHeld && !(await agreed('重新开始考试', question, '班级已切换，请重新开始。'))) return
    // Planned anew, so that the exam begins now and not when the question came up.
    const session = accepted(plan())
    if (!session) return
    feedback = ''
    preview = undefined
    change({ session })
    show()
  },
  showPreview() {
    preview = accepted(plan())
    if (preview) show()
  },
  showSession() {
    preview = undefined
    show()
  },
  endSession: () => void endExam(),
}

const bigScreen = createBigScreen({
  camera,
  back,
  toggleFullScreen: () => (document.fullscreenElement ? leaveFullScreen() : fillScreen()),
  extend: () =>
    changeHeld('延长考试', `本场考试延长${EXTENSION_MINUTES}分钟，结束时间也会顺延。确认延时？`, (session) => {
      const longer = accepted(extend(session))
      if (!longer) back()
      return longer
    }),
  end: endExam,
})

function endExam(): Promise<void> {
  return changeHeld('结束本场考试', '确认提前结束本场考试？', (session) => ({ ...session, endedAt: Date.now() }))
}

/** Changes the exam that is held, unless it has ended or changed while the question stood. */
async function changeHeld(title: string, text: string, next: (session: ExamSession) => ExamSession | undefined): Promise<void> {
  const { session } = record
  const isHeld = () => session && session === record.session && snapshot(session, Date.now()).status !== 'ended'
  if (!isHeld() || !(await agreed(title, text, '')) || !session || !isHeld()) return
  const changed = next(session)
  if (changed) change({ session: changed })
}

function show(): void {
  isOnScreen = true
  bigScreen.showControls()
  draw()
  void fillScreen()
}

async function fillScreen(): Promise<void> {
  try {
    await document.documentElement.requestFullscreen()
  } catch (error) {
    console.warn('[exam] no full screen:', error)
    say('系统未允许自动全屏；可在大屏底部再次点击“切换全屏”。')
  }
}

const leaveFullScreen = () => document.exitFullscreen().catch((error) => console.warn('[exam] still on full screen:', error))

/** Goes back from the big screen to the form; the exam goes on. */
function back(): void {
  if (!isOnScreen) return
  isOnScreen = false
  endedAt = undefined
  preview = undefined
  camera.stop()
  if (document.fullscreenElement) void leaveFullScreen()
  draw()
}

function draw(): void {
  // What somebody chose before would be gone as soon as the class's own record is there.
  if (classId === undefined) return
  const now = Date.now()
  const exam = isOnScreen ? (preview ?? record.session) : undefined
  document.body.classList.toggle('on-screen', !!exam)
  if (!exam) {
    const view = { record, className, planned: plan(now), feedback, now, camera: camera.state() }
    render(setupView(view, setup, camera), page)
    return
  }
  const state = snapshot(exam, now)
  if (state.status !== 'ended') endedAt = undefined
  else endedAt ??= performance.now()
  if (endedAt !== undefined && performance.now() - endedAt > SHOWN_AFTERWARDS_MS) {
    back()
    return
  }
  // The camera stops with the exam. Its new state draws the page again.
  if (state.status === 'ended' && isActive(camera.state())) camera.stop()
  const trouble = isUnsaved && !preview ? '本机记录未保存，请勿关闭页面' : ''
  render(bigScreen.view({ exam, state, clock: clockWithSeconds(now), isPreview: !!preview, trouble }, feedback), page)
}

document.addEventListener('fullscreenchange', () => {
  if (document.fullscreenElement || !isOnScreen) return
  // The system takes Esc for itself: what was asked on the big screen would stay open over the settings.
  closeQuestion()
  back()
})
document.addEventListener('keydown', ({ key }) => {
  if (key === 'Escape' && !document.querySelector('dialog[open]')) back()
})
document.addEventListener('visibilitychange', draw)
window.addEventListener('pagehide', () => {
  camera.dispose()
  if (classId !== undefined) persist()
})
setInterval(draw, 500)

void camera.refreshDevices()
if (hasChannels) {
  followOwnClass(bindClass)
  follow(ask('get-clock-moves'), 'clock-was-set', followClock)
} else bindClass({ classId: '', className: '' })
