import { lessonTimes } from '../../class-data/shared/lessons'
import { chinaDate, chinaMoment, clockOf, validDate } from '../../desktop/shared/china-time'
import { refuse } from '../../desktop/shared/outcome'
import { fields, number, text } from '../../desktop/shared/read'
import { timeMinutes } from './attendance-plans'
import { rows } from './attendance-roster'

// How long somebody is on leave. For a leave that there cannot be, these functions throw an error in words for people.

/** A part of one day, or whole days of which both ends count. Times are `HH:MM`, dates `YYYY-MM-DD`. */
export type LeaveDetail =
  | ({ unit: 'hour' | 'minute' } & LeaveTimes)
  | ({ unit: 'period'; periodCount: number; periodLabel: string } & LeaveTimes)
  /** `rangeLabel` only in a leave that is shown from the school's record. */
  | { unit: 'day'; startDate: string; endDate: string; durationMinutes: number; rangeLabel?: string }

type LeaveTimes = { startTime: string; endTime: string; durationMinutes: number }

/** One of the class's lessons. */
export interface LeavePeriod extends Pick<LeaveTimes, 'startTime' | 'endTime'> {
  label: string
}

const HOUR = 60
const DAY = 24 * HOUR
const MINUTE_MS = 60_000
const MOST_DAYS = 366
const MOST_PERIODS = 30
const LONGEST_LABEL = 120

const isCount = (value: number, most: number) => Number.isInteger(value) && value >= 1 && value <= most

/** The lessons of the school's bells in the order of the day, each once. */
export function leavePeriods(periods: unknown): LeavePeriod[] {
  const lessons = new Map<string, LeavePeriod>()
  for (const { name, start, end } of lessonTimes(rows(periods))) {
    const key = `${start}-${end}`
    if (!lessons.has(key)) lessons.set(key, { label: name || '课时', startTime: clockOf(start), endTime: clockOf(end) })
  }
  return [...lessons.values()]
}

/** A leave as it may be stored and sent. Every one passes here. */
export function normalizeLeave(input: unknown): LeaveDetail {
  const given = fields(input)
  const { unit } = given
  const durationMinutes = number(given.durationMinutes)
  if (unit === 'day') {
    const { startDate, endDate } = given
    const days = validDate(startDate) && validDate(endDate) ? (chinaMoment(endDate) - chinaMoment(startDate)) / DAY / MINUTE_MS + 1 : 0
    if (!isCount(days, MOST_DAYS) || durationMinutes !== days * DAY) refuse('请假日期或天数无效')
    return { unit, startDate: String(startDate), endDate: String(endDate), durationMinutes }
  }
  if (unit !== 'period' && unit !== 'hour' && unit !== 'minute') refuse('请选择请假时长')

  const [start, end] = [timeMinutes(given.startTime), timeMinutes(given.endTime)]
  if (start === undefined || end === undefined || end <= start) refuse('请假结束时间须晚于开始时间，跨天请到教师端登记')
  if (durationMinutes !== end - start) refuse('请假分钟数与起止时间不一致')
  const times = { startTime: clockOf(start), endTime: clockOf(end), durationMinutes }
  if (unit === 'hour' && durationMinutes % HOUR) refuse('按小时请假须为整数小时')
  if (unit !== 'period') return { unit, ...times }

  const [periodCount, periodLabel] = [number(given.periodCount), text(given.periodLabel)]
  if (!isCount(periodCount, MOST_PERIODS) || !isCount(periodLabel.length, LONGEST_LABEL)) {
    refuse('请选择有效的课时数量和学校实际课时')
  }
  return { unit, ...times, periodCount, periodLabel }
}

/** Leave for `count` lessons from the one at `index`, with the breaks between them. */
export function periodLeave(periods: unknown, index: number, count: number): LeaveDetail {
  const lessons = leavePeriods(periods)
  const [first, last] = [lessons[index], lessons[index + count - 1]]
  if (!isCount(count, MOST_PERIODS) || !first || !last) refuse('剩余课时不足，请调整开始课时或课时数量')
  return normalizeLeave({
    unit: 'period',
    startTime: first.startTime,
    endTime: last.endTime,
    durationMinutes: Number(timeMinutes(last.endTime)) - Number(timeMinutes(first.startTime)),
    periodCount: count,
    periodLabel: count === 1 ? first.label : `${first.label}至${last.label}`,
  })
}

export function hourLeave(startTime: string, count: number): LeaveDetail {
  const start = timeMinutes(startTime)
  if (start === undefined || !isCount(count, 23)) refuse('请选择有效的小时数量')
  const end = start + count * HOUR
  if (end >= DAY) refuse('结束时间跨天，请调整开始时间或小时数；跨天请到教师端登记')
  return normalizeLeave({ unit: 'hour', startTime, endTime: clockOf(end), durationMinutes: count * HOUR })
}

export function dayLeave(startDate: string, count: number): LeaveDetail {
  if (!isCount(count, MOST_DAYS)) refuse('请输入1至366的请假天数')
  const endDate = chinaDate(chinaMoment(startDate) + (count - 1) * DAY * MINUTE_MS)
  return normalizeLeave({ unit: 'day', startDate, endDate, durationMinutes: count * DAY })
}

/** `2节课 · 第一节至第二节 · 08:00—09:30`. */
export function leaveText(detail?: LeaveDetail | null): string {
  if (!detail) return ''
  const { durationMinutes } = detail
  if (detail.unit === 'day') return detail.rangeLabel || `${durationMinutes / DAY}天 · ${detail.startDate}—${detail.endDate}`
  const times = `${detail.startTime}—${detail.endTime}`
  if (detail.unit === 'period') return `${detail.periodCount}节课 · ${detail.periodLabel} · ${times}`
  return `${detail.unit === 'hour' ? `${durationMinutes / HOUR}小时` : `${durationMinutes}分钟`} · ${times}`
}
