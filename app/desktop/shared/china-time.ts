import { text } from './read'

// Schools live in China time wherever the machine stands. It has had no daylight saving since 1991,
// so a fixed offset serves, in pages too, whose process may run in another zone.
const OFFSET_MS = 8 * 3_600_000

const inChina = (at: number) => new Date(at + OFFSET_MS)
const two = (value: number) => String(value).padStart(2, '0')

/** `YYYY-MM-DD`. */
export function chinaDate(at: number): string {
  return inChina(at).toISOString().slice(0, 10)
}

/** 1 = Monday to 7 = Sunday. */
export function chinaWeekday(at: number): number {
  return inChina(at).getUTCDay() || 7
}

/** `HH:mm`. */
export function chinaClock(at: number): string {
  return inChina(at).toISOString().slice(11, 16)
}

/** Minutes since midnight. */
export function chinaMinutes(at: number): number {
  return Math.floor((at + OFFSET_MS) / 60_000) % 1440
}

/** `YYYY/MM/DD HH:mm:ss`. */
export function chinaDateTime(at: number): string {
  const date = inChina(at)
  return `${date.getUTCFullYear()}/${two(date.getUTCMonth() + 1)}/${two(date.getUTCDate())} ${date.toISOString().slice(11, 19)}`
}

/** The moment of a China date and time of day. */
export function chinaMoment(date: string, clock = '00:00'): number {
  return Date.parse(`${date}T${clock.length === 5 ? `${clock}:00` : clock}Z`) - OFFSET_MS
}

/** Reads a server's time: one without a zone is China time. Not a time, or one so far off that no date holds it: NaN. */
export function parseTime(value: unknown): number {
  const at = momentOf(value)
  return Math.abs(at) < 8e15 ? at : Number.NaN
}

function momentOf(value: unknown): number {
  if (typeof value === 'number') return value
  if (value instanceof Date) return value.getTime()
  if (typeof value !== 'string' || !value.trim()) return Number.NaN
  const given = value.trim()
  const local = /^(\d{4})[-/](\d{1,2})[-/](\d{1,2})(?:[ T](\d{1,2}):(\d{2})(?::(\d{2})(?:\.\d+)?)?)?$/.exec(given)
  if (!local) return Date.parse(given)
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0] = local.slice(1).map((part) => Number(part ?? 0))
  return Date.UTC(year, month - 1, day, hour, minute, second) - OFFSET_MS
}

const hasZone = (time: string) => /(?:Z|[+-]\d{2}:\d{2})$/.test(time)

/** A record's time in China, for people to read. A text without a zone is one already, and kept as it stands. */
export function recordTime(value: unknown): string {
  const given = text(value)
  const at = hasZone(given) ? parseTime(given) : Number.NaN
  return Number.isNaN(at) ? given : chinaDateTime(at).slice(0, 16)
}

/** The China date of a record's date or time. A text without a zone is one already, and kept as it stands. */
export function recordDate(value: unknown): string {
  const given = text(value)
  if (!hasZone(given)) return given.slice(0, 10)
  const at = parseTime(given)
  return Number.isNaN(at) ? '' : chinaDate(at)
}

/** Minutes since midnight of a text that begins with `H:MM` or `HH:MM`. */
export function minutes(value: unknown): number | undefined {
  const [, hour = '', minute = ''] = /^([01]?\d|2[0-3]):([0-5]\d)/.exec(text(value)) ?? []
  return hour ? Number(hour) * 60 + Number(minute) : undefined
}

/** `HH:MM` of minutes since midnight, and just so `MM:SS` of seconds; or `M:SS`, where one digit is enough for the minutes. */
export const clockOf = (count: number, digits: 1 | 2 = 2): string =>
  `${String(Math.floor(count / 60)).padStart(digits, '0')}:${two(count % 60)}`

/** Whether a text is a day that the calendar has, written `YYYY-MM-DD`. */
export function validDate(value: unknown): value is string {
  if (typeof value !== 'string' || !/^\d{4}-\d{2}-\d{2}$/.test(value)) return false
  const at = chinaMoment(value)
  // 30 February would be taken for a day in March.
  return !Number.isNaN(at) && chinaDate(at) === value
}

export const WEEKDAYS = ['周一', '周二', '周三', '周四', '周五', '周六', '周日'] as const
