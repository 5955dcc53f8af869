import { periodNameKey } from '../../class-data/shared/courses'
import { isLesson, readCourses, readPeriods } from '../../class-data/shared/timetable-rows'
import { minutes } from '../../desktop/shared/china-time'

/** A lesson's time in the school's bells, in minutes since midnight. */
export type ClassPeriod = { name: string; start: number; end: number }
/** A lesson that a class has on a weekday. */
export type Slot = { period: ClassPeriod; weekday: number }

/** When nothing says on which days something is. */
export const SCHOOL_DAYS = [1, 2, 3, 4, 5]

/** The lessons among the school's bells, in the order of the day. */
export function classPeriods(schoolRows: readonly unknown[]): ClassPeriod[] {
  return readPeriods(schoolRows)
    .filter(isLesson)
    .flatMap(({ name, order, ...times }) => {
      const [start, end] = [minutes(times.start), minutes(times.end)]
      return name && start !== undefined && end !== undefined ? { name, start, end, order } : []
    })
    .sort((one, other) => one.order - other.order || one.start - other.start)
}

/** When the class has which lesson. Nothing, where no timetable was entered. */
export function taughtSlots(periods: readonly ClassPeriod[], courseRows: readonly unknown[]): Slot[] {
  const byName = new Map(periods.map((period) => [periodNameKey(period.name), period]))
  return readCourses(courseRows).flatMap(({ weekday, ...course }) => {
    const period = byName.get(periodNameKey(course.period))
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
