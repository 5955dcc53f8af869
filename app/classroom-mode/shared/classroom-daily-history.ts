import { chinaDate } from '../../desktop/shared/china-time'
import { type ClassroomMode, readMode } from '../../desktop/shared/classroom-modes'
import { type Fields, fields, list, number, text } from '../../desktop/shared/read'
import { type EvaluationSnapshot, summarize, VERSION } from './classroom-evaluation'
import type { ReadingStyle } from './classroom-session'
import { roundTo } from './quantile'

// The history has one row for each day, mode and style of a class. The school keeps such rows too, and adds those of its other PCs.

/** A session as far as it has come. Told again and again, it counts once. */
export interface ClassroomHistoryInput {
  classId: string
  /** When the session began. It also serves as the session's id. */
  startedAt: number
  /** When the session began, by what is known of the time now: somebody may have set the PC's clock since. `startedAt` where missing. */
  begunAt?: number
  /** The microphone: another one makes another session. */
  deviceKey: string
  evaluation: EvaluationSnapshot
  measurementCount: number
  /** The sum of the measured levels, in dBFS. */
  measurementSum: number
}

interface SessionTotals {
  score: number | null
  validSeconds: number
  observedSeconds: number
  measurementCount: number
  measurementSum: number
  deviceKey: string
  calibration: Fields | null
}

export interface ClassroomDailyRow {
  key: string
  classId: string
  date: string
  mode: ClassroomMode
  style: ReadingStyle
  version: string
  /** The mean of its sessions, by how long each lasted; null while none has a score. */
  score: number | null
  scoredSeconds: number
  observedSeconds: number
  avgDbfs: number | null
  validSeconds: number
  coverage: number
  sessions: number
  measurementCount: number
  devices: string[]
  calibrations: Fields[]
  updatedAt: number
  /** Kept while a session of that day may still go on. */
  sessionTotals?: Record<string, SessionTotals>
  /** In the school's rows: how much of each PC's own row they hold, by its `updatedAt`. */
  sources?: Record<string, number>
}

const DAY_MS = 86_400_000
const KEPT_DAYS = 364

/** The first day that is kept. */
export const oldestDay = (now: number): string => chinaDate(now - KEPT_DAYS * DAY_MS)

/** The rows with this session added to its day, unless that was before yesterday. */
export function recordDaily(rows: readonly ClassroomDailyRow[], input: ClassroomHistoryInput, now: number): ClassroomDailyRow[] {
  const { classId, startedAt, begunAt = startedAt, deviceKey, evaluation, measurementCount, measurementSum } = input
  const { mode, style, profile } = evaluation
  const date = chinaDate(begunAt)
  const yesterday = chinaDate(now - DAY_MS)
  const id = `${startedAt}:${deviceKey}`
  const isMoved = (row: ClassroomDailyRow) => row.date !== date && !!row.sessionTotals?.[id]
  const kept = rows.flatMap((row) => (isMoved(row) ? without(row, id, now) : row))
  const { score, validSeconds, observedSeconds } = summarize(evaluation)
  // A session in which nothing was heard does not count.
  if (date < yesterday || date > chinaDate(now) || !observedSeconds) return kept

  const key = [classId, date, mode, style, VERSION].join(':')
  const calibration = profile && { ...profile, source: 'automatic' }
  const totals = { score, validSeconds, observedSeconds, measurementCount, measurementSum, deviceKey, calibration }
  const known = kept.find((row) => row.key === key)
  const sessionTotals = { ...known?.sessionTotals, [id]: totals }
  const updatedAt = laterThan(known, now)
  const row = { key, classId, date, mode, style, version: VERSION, ...combine(Object.values(sessionTotals)), updatedAt, sessionTotals }
  return newestFirst([...kept.filter((other) => other !== known), row])
}

/** Closes the days before yesterday, to which no session comes back, and forgets them after a year. */
export function closeDays(rows: readonly ClassroomDailyRow[], now: number): ClassroomDailyRow[] {
  const yesterday = chinaDate(now - DAY_MS)
  return rows
    .filter(({ date }) => date >= oldestDay(now))
    .map((row) => {
      const { sessionTotals: _closed, ...summary } = row
      return row.date < yesterday ? summary : row
    })
}

/** Where the PC's clock was set back, the school would take a row for older than what it has. */
const laterThan = (row: ClassroomDailyRow | undefined, now: number) => Math.max(now, (row?.updatedAt ?? 0) + 1)

/** A day without a session that has turned out to be another day's; nothing when it was the only one. */
function without(row: ClassroomDailyRow, id: string, now: number): ClassroomDailyRow[] {
  const { [id]: _moved, ...sessionTotals } = row.sessionTotals ?? {}
  const left = Object.values(sessionTotals)
  return left.length ? [{ ...row, ...combine(left), updatedAt: laterThan(row, now), sessionTotals }] : []
}

function combine(sessions: readonly SessionTotals[]) {
  const sum = (of: (session: SessionTotals) => number, among = sessions) => among.reduce((total, session) => total + of(session), 0)
  const scored = sessions.filter(({ score }) => score !== null)
  const scoredSeconds = sum(({ validSeconds }) => validSeconds, scored)
  const validSeconds = sum(({ validSeconds }) => validSeconds)
  const observedSeconds = sum(({ observedSeconds }) => observedSeconds)
  const measurementCount = sum(({ measurementCount }) => measurementCount)
  return {
    score: scoredSeconds ? roundTo(sum(({ score, validSeconds }) => Number(score) * validSeconds, scored) / scoredSeconds, 1) : null,
    scoredSeconds,
    observedSeconds,
    avgDbfs: measurementCount ? roundTo(sum(({ measurementSum }) => measurementSum) / measurementCount, 1) : null,
    validSeconds: roundTo(validSeconds),
    coverage: observedSeconds ? validSeconds / observedSeconds : 0,
    sessions: sessions.length,
    measurementCount,
    devices: [...new Set(sessions.map(({ deviceKey }) => deviceKey))],
    calibrations: [...new Set(sessions.flatMap(({ calibration }) => (calibration ? JSON.stringify(calibration) : [])))].map((one) =>
      JSON.parse(one),
    ),
  }
}

/**
 * Reads rows as the disk or the school has them, from the day `from` on. Those of other classes, or scored by other rules, are
 * left out.
 */
export function readRows(given: unknown, classId: string, from = ''): ClassroomDailyRow[] {
  const known = list(given).flatMap((row): ClassroomDailyRow[] => {
    const said = fields(row)
    const mode = readMode(said.mode)
    const [date, key] = [text(said.date), text(said.key)]
    if (!mode || !key || said.version !== VERSION || text(said.classId) !== classId) return []
    // Days that are still to come stay: this PC's clock may be behind.
    if (date < from) return []
    const amount = (value: unknown) => Math.max(0, number(value) || 0)
    const level = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : null)
    return [
      {
        ...(said as Partial<ClassroomDailyRow>),
        key,
        classId,
        date,
        mode,
        style: said.style === 'free' ? 'free' : 'choral',
        version: VERSION,
        score: level(said.score),
        scoredSeconds: amount(said.scoredSeconds),
        observedSeconds: amount(said.observedSeconds),
        avgDbfs: level(said.avgDbfs),
        validSeconds: amount(said.validSeconds),
        coverage: amount(said.coverage),
        sessions: amount(said.sessions) || 1,
        measurementCount: amount(said.measurementCount),
        devices: list(said.devices).map(text),
        calibrations: list(said.calibrations).map(fields),
        updatedAt: amount(said.updatedAt),
      },
    ]
  })
  return newestFirst(known)
}

/** The school's rows, together with this PC's own. Where the school's row does not hold all of this PC's own yet, the own one counts. */
export function mergeRows(local: readonly ClassroomDailyRow[], remote: readonly ClassroomDailyRow[], source: string): ClassroomDailyRow[] {
  const rows = new Map(remote.map((row) => [row.key, row]))
  for (const row of local) {
    const taken = Number(rows.get(row.key)?.sources?.[source] ?? Number.NEGATIVE_INFINITY)
    if (!(taken >= row.updatedAt)) rows.set(row.key, row)
  }
  return newestFirst([...rows.values()])
}

const newestFirst = (rows: readonly ClassroomDailyRow[]) =>
  [...rows].sort((one, other) => (one.date === other.date ? 0 : one.date < other.date ? 1 : -1))
