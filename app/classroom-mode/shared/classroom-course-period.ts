import { chinaWeekday, clockOf, minutes } from '../../desktop/shared/china-time'
import { first, firstText, number } from '../../desktop/shared/read'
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
  const periods = schoolRows
    .map((row) => ({
      name: nameOf(row),
      start: minutes(firstText(row, 'startTime', 'start_time')) ?? Number.NaN,
      end: minutes(firstText(row, 'endTime', 'end_time')) ?? Number.NaN,
    }))
    .filter(({ name, start, end }) => names.test(name) && end > start)
    .sort((one, other) => one.start - other.start)

  const today = courseRows.filter((row) => number(first(row, 'dayOfWeek', 'day_of_week')) === chinaWeekday(now)).map(nameOf)
  const found = courseRows.length ? periods.find(({ name }) => today.includes(name)) : periods[0]
  return found && { start: clockOf(found.start), end: clockOf(found.end) }
}

const nameOf = (row: unknown) => firstText(row, 'periodName', 'period_name')
