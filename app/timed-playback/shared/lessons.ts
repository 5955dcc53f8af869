import { type LessonTime, periodNameKey } from '../../class-data/shared/lessons'
import { readCourses } from '../../class-data/shared/timetable-rows'

/** A lesson that a class has on a weekday. */
export type Slot = { period: LessonTime; weekday: number }

/** The days that are taken where no timetable names any. */
export const SCHOOL_DAYS = [1, 2, 3, 4, 5]

/** When the class has which lesson. Nothing, where no timetable was entered. */
export function taughtSlots(periods: readonly LessonTime[], courseRows: readonly unknown[]): Slot[] {
  const byName = new Map(periods.map((period) => [periodNameKey(period.name), period]))
  return readCourses(courseRows).flatMap(({ weekday, ...course }) => {
    const period = byName.get(periodNameKey(course.period))
    return period && [1, 2, 3, 4, 5, 6, 7].includes(weekday) ? { period, weekday } : []
  })
}

export const isReading = ({ name }: LessonTime) => /早读|晨读|午读|午间阅读/.test(name)

/** All but the readings; without a timetable there are lessons from Monday to Friday. */
export function learningSlots(periods: readonly LessonTime[], taught: readonly Slot[]): Slot[] {
  const slots = taught.length ? taught : periods.flatMap((period) => SCHOOL_DAYS.map((weekday) => ({ period, weekday })))
  return slots.filter(({ period }) => !isReading(period))
}

export const weekdaysOf = (slots: readonly Slot[]) => [...new Set(slots.map(({ weekday }) => weekday))]
