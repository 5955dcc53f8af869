import { periodNameKey } from '../../class-data/shared/courses'
import { readCourses, readPeriods } from '../../class-data/shared/timetable-rows'
import { chinaWeekday } from '../../desktop/shared/china-time'
import type { ClassroomMode } from './classroom-modes'

/** When the school's timetable has the class read. */
export interface ClassroomCoursePeriod {
  start: string
  end: string
}

const NAMES: Partial<Record<ClassroomMode, RegExp>> = { reading: /早读|晨读/, noon: /午读|午间阅读/ }

/** Today's reading lesson by the school's bells, if the class has it. Without a timetable of its own it has the first one. */
export function findCoursePeriod(
  mode: ClassroomMode,
  { courseRows, schoolRows }: { courseRows: readonly unknown[]; schoolRows: readonly unknown[] },
  now: number,
): ClassroomCoursePeriod | undefined {
  const names = NAMES[mode]
  if (!names) return undefined
  const periods = readPeriods(schoolRows)
    .filter(({ name, start, end }) => names.test(name) && start && start < end)
    .sort((one, other) => one.start.localeCompare(other.start))

  const courses = readCourses(courseRows)
  const today = courses.filter(({ weekday }) => weekday === chinaWeekday(now)).map(({ period }) => periodNameKey(period))
  const found = courses.length ? periods.find(({ name }) => today.includes(periodNameKey(name))) : periods[0]
  return found && { start: found.start, end: found.end }
}
