import { clockOf } from '../../desktop/shared/china-time'
import { between, type Fields, firstTruthy, number, text } from '../../desktop/shared/read'

/** The first of the named fields that is neither empty, 0 nor false, in the first record that has one. */
export const filled = (records: readonly Fields[], ...names: string[]): unknown =>
  records.map((record) => firstTruthy(record, ...names)).find(Boolean)

export const filledText = (records: readonly Fields[], ...names: string[]): string => text(filled(records, ...names))

/** A number within its limits; `otherwise` stands for 0 and for whatever is no number. */
export const bounded = (value: unknown, otherwise: number, lowest: number, highest: number): number =>
  between(number(value) || otherwise, lowest, highest)

/** `HH:MM` of a time of day, with or without seconds; empty when it is none. */
export function normalizeTime(value: unknown): string {
  const [, hour = '', minute = ''] = /^(\d{1,2}):(\d{2})(?::[0-5]\d)?$/.exec(text(value)) ?? []
  return hour && Number(hour) < 24 && Number(minute) < 60 ? clockOf(Number(hour) * 60 + Number(minute)) : ''
}

/** Days from 1 = Monday to 7 = Sunday out of a list, a number or a text such as `1-5` or `6、0`, where 0 is Sunday too. */
export function parseWeekdays(value: unknown): number[] {
  const days = (Array.isArray(value) ? value : piecesOf(text(value))).map((piece) => (number(piece) === 0 ? 7 : number(piece)))
  return [1, 2, 3, 4, 5, 6, 7].filter((day) => days.includes(day))
}

function piecesOf(written: string): unknown[] {
  const pieces = written.replace(/^\[|\]$/g, '').split(/[,，、\s]+/)
  return pieces.flatMap((piece): unknown[] => {
    const [, from, to] = /^(\d)-(\d)$/.exec(piece) ?? []
    return from && to ? range(Number(from), Number(to)) : [piece]
  })
}

const range = (from: number, to: number) => Array.from({ length: Math.max(0, to - from + 1) }, (_, index) => from + index)

export type CronSchedule = { scheduleType?: 'daily' | 'weekly'; scheduleTime?: string; weekdays?: number[] }

/** What a cron expression says of a rule, with or without its field for the seconds. */
export function cronSchedule(expression: unknown): CronSchedule {
  const written = text(expression).split(/\s+/)
  const [minute = '', hour = '', day = '', month = '', weekday = ''] = written.length > 5 ? written.slice(1) : written
  const scheduleTime = /^\d+$/.test(minute) && /^\d+$/.test(hour) ? normalizeTime(`${hour}:${minute.padStart(2, '0')}`) : ''
  if (!scheduleTime || !weekday) return {}
  if (day !== '*' || month !== '*') return { scheduleTime }
  return weekday === '*'
    ? { scheduleType: 'daily', scheduleTime }
    : { scheduleType: 'weekly', scheduleTime, weekdays: parseWeekdays(weekday) }
}
