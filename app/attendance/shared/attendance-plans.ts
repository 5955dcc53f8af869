import { type DailyPlan, normalizePlan, partOfDay, startedSessions } from '../../confirmations/shared/daily-plan'
import { chinaClock, chinaDate, chinaMinutes, chinaWeekday } from '../../desktop/shared/china-time'
import { fields, number, text, word } from '../../desktop/shared/read'

/** When attendance is taken, in the order of the day. */
export const SESSIONS = ['morning', 'afternoon', 'evening'] as const
export type AttendanceSession = (typeof SESSIONS)[number]

export const LABELS: Readonly<Record<AttendanceSession, string>> = { morning: '上午', afternoon: '下午', evening: '晚自习' }

/** The usual times of a school. */
export const DEFAULTS = {
  secondary: { morning: '07:40', afternoon: '14:00', evening: '19:00' },
  primary: { morning: '08:15', afternoon: '14:00', evening: '19:00' },
} as const
export type SchoolStage = keyof typeof DEFAULTS

/** How the class's attendance is asked for at its times. */
export interface AttendancePlanConfig {
  schoolStage: SchoolStage
  plans: Record<AttendanceSession, DailyPlan>
  /** How long an untouched question waits for an answer. */
  timeoutMinutes: 2 | 3 | 5
  /** Whether everybody counts as present when nobody has answered. */
  defaultOnTimeout: boolean
  /** How exceptions are marked: on a board of seat numbers, or on the class as it sits. */
  displayMode: 'numbers' | 'seats'
}

const DUE_MS = 5 * 60_000
const WRONG = { time: '考勤时间无效', days: '启用的计划至少选择一个执行星期' }

/** A moment as the classroom's clock and calendar show it: `YYYY-MM-DD`, `HH:MM`, and 1 = Monday to 7 = Sunday. */
export const chinaParts = (at = Date.now()) => ({ date: chinaDate(at), time: chinaClock(at), day: chinaWeekday(at) })

/** Minutes since midnight of `HH:MM`, after which only full minutes may follow. */
export function timeMinutes(value: unknown): number | undefined {
  const [, hour, minute] = /^([01]\d|2[0-3]):([0-5]\d)(?::00)?$/.exec(text(value)) ?? []
  return hour === undefined ? undefined : Number(hour) * 60 + Number(minute)
}

/** Whatever is stored or was edited, as a whole configuration. Throws, in words for people, when it cannot be followed. */
export function normalizeConfig(raw: unknown = {}): AttendancePlanConfig {
  const given = fields(raw)
  const schoolStage = word(given.schoolStage, 'secondary', 'primary')
  const plan = (session: AttendanceSession) => normalizePlan(fields(given.plans)[session], DEFAULTS[schoolStage][session], WRONG)
  const timeoutMinutes = number(given.timeoutMinutes)
  return {
    schoolStage,
    plans: { morning: plan('morning'), afternoon: plan('afternoon'), evening: plan('evening') },
    timeoutMinutes: timeoutMinutes === 2 || timeoutMinutes === 5 ? timeoutMinutes : 3,
    defaultOnTimeout: given.defaultOnTimeout !== false,
    displayMode: word(given.displayMode, 'numbers', 'seats'),
  }
}

/** The plans whose time has come: each is due for five minutes. */
export const due = (config: unknown, at = Date.now()) =>
  startedSessions(normalizeConfig(config).plans, at).filter(({ startAt }) => at < startAt + DUE_MS)

export const sessionForTime = (at = Date.now()) => sessionAt(chinaMinutes(at))

/** The session that a time of day belongs to, in minutes since midnight. */
export const sessionAt: (minute: number) => AttendanceSession = partOfDay
