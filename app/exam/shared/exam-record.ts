import { type Fields, fields, list, number, text, word } from '../../desktop/shared/read'
import {
  config,
  type ExamConfig,
  type ExamDetails,
  type ExamSession,
  type ExamStage,
  type ExamTheme,
  followClock,
  isStage,
  normalizeTheme,
  restore,
} from './exam-display-model'

/** The form as it stands, whatever has been entered. */
export interface ExamDraft extends ExamDetails {
  name: string
  subject: string
  room: string
  duration: string
  theme: ExamTheme
  showClock: boolean
  showProgress: boolean
  reminders: boolean
  startMode: 'now' | 'scheduled'
  startTime: string
}

/** An exam that a school holds again and again. */
export type ExamCustomMode = ExamConfig & { id: string }

/** What this PC keeps for one class. */
export interface ExamDisplayRecord {
  stage: ExamStage
  /** A preset, a mode of the class's own, or neither. */
  selected: string
  draft: ExamDraft
  customModes: readonly ExamCustomMode[]
  session: ExamSession | null
  /** The class's name, as forms and modes have it where nobody has typed another room. */
  className?: string
  /** How far the PC's clock had been set when the session's times were written down. */
  clockMoves?: number
}

export const MOST_MODES = 30
const PALETTE_VERSION = 2

/** Where the class's record lies; without a class it is this PC's. */
export const recordKey = (classId: string) => `tvr.exam-display.v1.${classId || 'local'}`

export const newRecord = (): ExamDisplayRecord => ({
  stage: 'middle',
  selected: 'middle-1',
  draft: readDraft({}),
  customModes: [],
  session: null,
})

export const writeRecord = (record: ExamDisplayRecord) =>
  JSON.stringify({ version: 1, paletteVersion: PALETTE_VERSION, ...record, draft: { stage: record.stage, ...record.draft } })

/** Whatever is no exam any more is left out. A text that is no record at all throws. */
export function readRecord(stored: string): ExamDisplayRecord & { hadOldColours: boolean } {
  const record = fields(JSON.parse(stored))
  const fresh = newRecord()
  if (record.version !== 1) return { ...fresh, hadOldColours: false }
  const hadOldColours = record.paletteVersion !== PALETTE_VERSION
  // The names of the colours stood for other colours then.
  const recolour = (exam: unknown) => (hadOldColours ? { ...fields(exam), theme: 'blackboard' } : exam)
  return {
    stage: isStage(record.stage) ? record.stage : fresh.stage,
    selected: text(record.selected),
    draft: readDraft(fields(recolour(record.draft))),
    customModes: list(record.customModes)
      .slice(0, MOST_MODES)
      .flatMap((mode) => readMode(recolour(mode))),
    session: restore(recolour(record.session)) ?? null,
    clockMoves: typeof record.clockMoves === 'number' ? record.clockMoves : undefined,
    className: text(record.className) || undefined,
    hadOldColours,
  }
}

/** The record on a PC whose clock has been set this far by now. */
export function followMoves(record: ExamDisplayRecord, clockMoves: number, now: number): ExamDisplayRecord {
  const { session, clockMoves: before = clockMoves } = record
  const isHeld = session && session.endedAt === null && before !== clockMoves
  return { ...record, clockMoves, session: isHeld ? followClock(session, clockMoves - before, now) : session }
}

/** The record of a class that has another name, as in each new school year. A room that somebody has typed stays. */
export function nameClass(record: ExamDisplayRecord, className: string): ExamDisplayRecord {
  const renamed = (room: string) => (room && room === record.className ? className : room)
  const draft = { ...record.draft, room: renamed(record.draft.room) || className }
  return { ...record, className, draft, customModes: record.customModes.map((mode) => ({ ...mode, room: renamed(mode.room) })) }
}

function readMode(stored: unknown): ExamCustomMode[] {
  const { id } = fields(stored)
  const mode = config(stored)
  return typeof id === 'string' && /^custom-[\w-]{1,100}$/.test(id) && mode.success ? [{ ...mode.result, id }] : []
}

/** Fills the form: from what was entered before, from a mode, or anew. */
export function readDraft(raw: Fields): ExamDraft {
  const startTime = text(raw.startTime)
  return {
    name: entered(raw.name, 60, '期中学业检测'),
    subject: entered(raw.subject, 30, '数学'),
    room: entered(raw.room, 80),
    duration: String(number(raw.duration) || 90),
    roomNumber: entered(raw.roomNumber, 6),
    showRoomNumber: raw.showRoomNumber === true,
    candidatePrefix: entered(raw.candidatePrefix, 60),
    showCandidatePrefix: raw.showCandidatePrefix === true,
    paperPages: entered(raw.paperPages, 3),
    showPaperPages: raw.showPaperPages === true,
    answerCardPages: entered(raw.answerCardPages, 3),
    showAnswerCardPages: raw.showAnswerCardPages === true,
    theme: normalizeTheme(raw.theme),
    showClock: raw.showClock !== false,
    showProgress: raw.showProgress !== false,
    reminders: raw.reminders !== false,
    startMode: word(raw.startMode, 'now', 'scheduled'),
    startTime: /^\d{2}:\d{2}$/.test(startTime) ? startTime : '',
  }
}

const entered = (value: unknown, longest: number, otherwise = '') => (value === undefined ? otherwise : text(value).slice(0, longest))
