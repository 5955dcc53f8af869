import { isLesson, periodNameKey } from '../../class-data/shared/courses'
import { minutes } from '../../desktop/shared/china-time'
import { first, firstText, number } from '../../desktop/shared/read'

/** A lesson's time in the school's bells, in minutes since midnight. */
export type ClassPeriod = { name: string; start: number; end: number }
/** A lesson that a class has on a weekday. */
export type Slot = { period: ClassPeriod; weekday: number }

/** When nothing says on which days something is. */
export const SCHOOL_DAYS = [1, 2, 3, 4, 5]

/** The lessons among the school's bells, in the order of the day. */
export function classPeriods(schoolRows: readonly unknown[]): ClassPeriod[] {
  return schoolRows
    .filter(isLesson)
    .flatMap((row) => {
      const name = firstText(row, 'periodName', 'period_name')
      const start = minutes(firstText(row, 'startTime', 'start_time'))
      const end = minutes(firstText(row, 'endTime', 'end_time'))
      const order = number(first(row, 'sortOrder', 'sort_order')) || 0
      return name && start !== undefined && end !== undefined ? { name, start, end, order } : []
    })
    .sort((one, other) => one.order - other.order || one.start - other.start)
}

/** When the class has which lesson. Nothing, where no timetable was entered. */
export function taughtSlots(periods: readonly ClassPeriod[], courseRows: readonly unknown[]): Slot[] {
  const byName = new Map(periods.map((period) => [periodNameKey(period.name), period]))
  return courseRows.flatMap((row) => {
    const period = byName.get(periodNameKey(firstText(row, 'periodName', 'period_name')))
    const weekday = number(first(row, 'dayOfWeek', 'day_of_week'))
    return period && [1, 2, 3, 4, 5, 6, 7].includes(weekday) ? { period, weekday } : []
  })
}

export const isReading = ({ name }: ClassPeriod) => /早读|晨读|午读|午间阅读/.test(name)

/** All but the readings; without a timetable there are lessons from Monday to Friday. */
export function learningSlots(periods: readonly ClassPeriod[], taught: readonly Slot[]): Slot[] {
  const slots = taught.length ? taught : periods.flatMap((period) => SCHOOL_DAYS.map((weekday) => ({ period, weekday })))
  return slots.filter(({ period }) => !isReading(period))
}

export const weekdaysOf = (slots: readonly Slot[]) => [...new Set(slots.map(({ weekday }) => weekday))]
