import { chinaDate, chinaDateTime, chinaMoment, clockOf } from '../../desktop/shared/china-time'
import { failure, type Outcome, Refusal, refuse } from '../../desktop/shared/outcome'
import { fields, number } from '../../desktop/shared/read'

// What an exam on the big screen is: its settings, its times and what may be done to it.

export const stageNames = { primary: '小学', middle: '初中', high: '高中', custom: '自定义' } as const
export type ExamStage = keyof typeof stageNames

export interface ExamPreset {
  id: string
  stage: ExamStage
  subject: string
  /** Minutes. */
  duration: number
}

const SUBJECTS: Readonly<Record<Exclude<ExamStage, 'custom'>, readonly (readonly [subject: string, minutes: number])[]>> = {
  primary: [
    ['语文', 90],
    ['数学', 60],
    ['英语', 60],
    ['科学', 45],
    ['道德与法治', 40],
    ['信息科技', 40],
    ['音乐', 40],
    ['美术', 60],
    ['体育与健康', 40],
  ],
  middle: [
    ['语文', 120],
    ['数学', 90],
    ['英语', 90],
    ['道德与法治', 60],
    ['历史', 60],
    ['地理', 60],
    ['物理', 90],
    ['化学', 60],
    ['生物学', 60],
  ],
  high: [
    ['语文', 150],
    ['数学', 120],
    ['英语', 120],
    ['思想政治', 75],
    ['历史', 75],
    ['地理', 75],
    ['物理', 75],
    ['化学', 75],
    ['生物学', 75],
  ],
}

/** Schools change the minutes; these are where they start from. */
export const presets: readonly ExamPreset[] = (['primary', 'middle', 'high'] as const).flatMap((stage) =>
  SUBJECTS[stage].map(([subject, duration], index) => ({ id: `${stage}-${index}`, stage, subject, duration })),
)

export const themes = { blackboard: '黑板绿', desktop: '壁纸默认色', navy: '纯深蓝' } as const
export type ExamTheme = keyof typeof themes

const isKey = <Names extends object>(names: Names, value: unknown): value is keyof Names => Object.keys(names).includes(value as string)

export const isStage = (value: unknown): value is ExamStage => isKey(stageNames, value)
export const normalizeTheme = (value: unknown): ExamTheme => (isKey(themes, value) ? value : 'blackboard')

/** What stands on the screen beside the time, each with its switch. */
export interface ExamDetails {
  roomNumber: string
  showRoomNumber: boolean
  candidatePrefix: string
  showCandidatePrefix: boolean
  paperPages: string
  showPaperPages: boolean
  answerCardPages: string
  showAnswerCardPages: boolean
}

export interface ExamConfig extends ExamDetails {
  stage: ExamStage
  subject: string
  name: string
  /** Minutes. */
  duration: number
  room: string
  theme: ExamTheme
  showClock: boolean
  showProgress: boolean
  reminders: boolean
}

export interface ExamSession extends ExamConfig {
  id: string
  startAt: number
  endAt: number
  /** When it was ended before its time. */
  endedAt: number | null
}

export interface ExamSessionSnapshot {
  status: 'waiting' | 'running' | 'ended'
  /** Seconds until it starts, or ends. */
  remaining: number
  /** 0 to 1. */
  progress: number
  warning: '' | 'fifteen' | 'five'
}

const MINUTE_MS = 60_000
export const LONGEST_MINUTES = 480
const FIVE_MINUTES = 300
const FIFTEEN_MINUTES = 900

const given = (value: unknown) => (value === undefined || value === null ? '' : String(value).trim())
const cut = (value: unknown, longest: number) => given(value).slice(0, longest)
const isCount = (value: string, digits: number) => /^\d+$/.test(value) && value.length <= digits && Number(value) >= 1

function must(holds: boolean, message: string): void {
  if (!holds) refuse(message)
}

/** Runs what may refuse, and hands its message on. */
function attempt<Result>(make: () => Result): Outcome<{ result: Result }> {
  try {
    return { success: true, result: make() }
  } catch (error) {
    if (error instanceof Refusal) return failure(error.message)
    throw error
  }
}

/** A form, or something stored, as a whole exam. Only the first thing that is missing is told. */
export const config = (raw: unknown) => attempt(() => readConfig(raw))

function readConfig(raw: unknown): ExamConfig {
  const value = fields(raw)
  const duration = typeof value.duration === 'number' ? value.duration : number(given(value.duration))
  must(Number.isInteger(duration) && duration >= 1 && duration <= LONGEST_MINUTES, `考试时长请填写 1 至 ${LONGEST_MINUTES} 的整数分钟`)
  const subject = cut(value.subject, 30)
  const name = cut(value.name, 60)
  must(!!subject && !!name, '请填写考试科目和考试名称')
  const details = {
    roomNumber: cut(value.roomNumber, 6),
    showRoomNumber: value.showRoomNumber === true,
    candidatePrefix: cut(value.candidatePrefix, 60),
    showCandidatePrefix: value.showCandidatePrefix === true,
    paperPages: cut(value.paperPages, 3),
    showPaperPages: value.showPaperPages === true,
    answerCardPages: cut(value.answerCardPages, 3),
    showAnswerCardPages: value.showAnswerCardPages === true,
  }
  must(!details.showRoomNumber || isCount(details.roomNumber, 6), '请填写有效试室编号，例如01或12')
  must(!details.showCandidatePrefix || !!details.candidatePrefix, '请填写准考证号的共用前缀')
  must(!details.showPaperPages || isCount(given(value.paperPages), 3), '请填写试卷页数（1至999）')
  must(!details.showAnswerCardPages || isCount(given(value.answerCardPages), 3), '请填写答题卡页数（1至999）')
  return {
    stage: isStage(value.stage) ? value.stage : 'custom',
    subject,
    name,
    duration,
    room: cut(value.room, 80),
    ...details,
    theme: normalizeTheme(value.theme),
    showClock: value.showClock !== false,
    showProgress: value.showProgress !== false,
    reminders: value.reminders !== false,
  }
}

export type ExamStart = { now: number; startMode?: unknown; startTime?: unknown }

/** An exam that begins now, or at a time of today. */
export const create = (raw: unknown, start: ExamStart) =>
  attempt((): ExamSession => {
    const exam = readConfig(raw)
    const startAt = startOf(start)
    const id = `${start.now}-${Math.random().toString(36).slice(2, 12)}`
    return { ...exam, id, startAt, endAt: startAt + exam.duration * MINUTE_MS, endedAt: null }
  })

function startOf({ now, startMode = 'now', startTime = '' }: ExamStart): number {
  if (startMode === 'now') return now
  must(startMode === 'scheduled', '开始方式无效')
  const [, hour, minute] = /^(\d{2}):(\d{2})$/.exec(given(startTime)) ?? []
  must(hour !== undefined, '请选择今天的开考时间')
  must(Number(hour) <= 23 && Number(minute) <= 59, '开考时间无效')
  const startAt = chinaMoment(chinaDate(now), `${hour}:${minute}`)
  must(startAt > now, '今天此时间已过去，请选择稍后时间或立即开始')
  return startAt
}

/** Reads a stored exam; undefined when it is none any more. */
export function restore(raw: unknown): ExamSession | undefined {
  const exam = config(raw)
  const { id, startAt, endAt, endedAt = null } = fields(raw)
  if (!exam.success || !isTime(startAt) || !isTime(endAt) || startAt <= 0) return undefined
  if (endAt - startAt < MINUTE_MS || endAt - startAt > LONGEST_MINUTES * MINUTE_MS) return undefined
  if (endedAt !== null && !(isTime(endedAt) && endedAt >= 0)) return undefined
  return { ...exam.result, id: cut(id, 100), startAt, endAt, endedAt }
}

const isTime = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)

/** How an exam stands. */
export function snapshot({ startAt, endAt, endedAt, reminders }: ExamSession, now: number): ExamSessionSnapshot {
  if (endedAt !== null || now >= endAt) return { status: 'ended', remaining: 0, progress: 1, warning: '' }
  if (now < startAt) return { status: 'waiting', remaining: Math.ceil((startAt - now) / 1000), progress: 0, warning: '' }
  const remaining = Math.ceil((endAt - now) / 1000)
  const warning = remaining <= FIVE_MINUTES ? 'five' : remaining <= FIFTEEN_MINUTES ? 'fifteen' : ''
  return { status: 'running', remaining, progress: (now - startAt) / (endAt - startAt), warning: reminders ? warning : '' }
}

/** How much time one press adds to an exam. */
export const EXTENSION_MINUTES = 5

/** The same exam with more time. */
export const extend = (session: ExamSession, minutes = EXTENSION_MINUTES) =>
  attempt((): ExamSession => {
    must(session.endedAt === null, '当前考试已结束')
    const duration = (session.endAt - session.startAt) / MINUTE_MS + minutes
    must(Number.isInteger(minutes) && minutes >= 1 && duration <= LONGEST_MINUTES, `延时后总时长不能超过${LONGEST_MINUTES}分钟`)
    return { ...session, endAt: session.endAt + minutes * MINUTE_MS, duration }
  })

/**
 * Follows the PC's clock after that was set: whoever is already writing has as much time left as before, and an exam
 * that has not begun does so by the new clock.
 */
export function followClock<Exam extends Pick<ExamSession, 'startAt' | 'endAt'>>(exam: Exam, moved: number, now: number): Exam {
  const [startAt, endAt] = [exam.startAt + moved, exam.endAt + moved]
  return startAt <= now && now < endAt ? { ...exam, startAt, endAt } : exam
}

/** Minutes and seconds: `90:00`. */
export const timer = (seconds: number): string => clockOf(Math.max(0, Math.ceil(seconds) || 0))

/** The time of day, to the second. */
export const clockWithSeconds = (at: number) => chinaDateTime(at).slice(11)

export interface ExamDetail {
  key: 'roomNumber' | 'candidatePrefix' | 'paperPages' | 'answerCardPages'
  label: string
  value: string
}

/** The details that are to be shown. */
export function details(exam: ExamDetails): ExamDetail[] {
  const pages = (count: string) => `${Number(count)}页`
  const all: (ExamDetail | false)[] = [
    exam.showRoomNumber && { key: 'roomNumber', label: '试室', value: `第${exam.roomNumber}试室` },
    exam.showCandidatePrefix && { key: 'candidatePrefix', label: '准考证号前缀', value: exam.candidatePrefix },
    exam.showPaperPages && { key: 'paperPages', label: '试卷', value: pages(exam.paperPages) },
    exam.showAnswerCardPages && { key: 'answerCardPages', label: '答题卡', value: pages(exam.answerCardPages) },
  ]
  return all.filter((detail) => detail !== false)
}
