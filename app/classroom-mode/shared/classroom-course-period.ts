import { type TermStart, turnOfWeek } from '../../class-data/shared/academic-week'
import { isHeld, periodNameKey } from '../../class-data/shared/lessons'
import { readCourses, readPeriods } from '../../class-data/shared/timetable-rows'
import { chinaWeekday } from '../../desktop/shared/china-time'
import type { ClassroomMode } from '../../desktop/shared/classroom-modes'

/** When the school's timetable has the class read. */
export interface ClassroomCoursePeriod {
  start: string
  end: string
}

const NAMES: Partial<Record<ClassroomMode, RegExp>> = { reading: /早读|晨读/, noon: /午读|午间阅读/ }

/** Today's reading lesson by the school's bells, if the class has it. A class without a timetable of its own has the first one. */
export function findCoursePeriod(
  mode: ClassroomMode,
  { courseRows, schoolRows, term }: { courseRows: readonly unknown[]; schoolRows: readonly unknown[]; term?: TermStart },
  now: number,
): ClassroomCoursePeriod | undefined {
  const names = NAMES[mode]
  if (!names) return undefined
  const periods = readPeriods(schoolRows)
    .filter(({ name, start, end }) => names.test(name) && start && start < end)
    .sort((one, other) => one.start.localeCompare(other.start))

  const courses = readCourses(courseRows)
  const turn = turnOfWeek(now, term)
  const today = courses
    .filter((course) => course.weekday === chinaWeekday(now) && isHeld(course, turn))
    .map(({ period }) => periodNameKey(period))
  const found = courses.length ? periods.find(({ name }) => today.includes(periodNameKey(name))) : periods[0]
  return found && { start: found.start, end: found.end }
}
