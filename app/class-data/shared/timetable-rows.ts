import { minutes } from '../../desktop/shared/china-time'
import { type Fields, first, firstText, isFields, list, number } from '../../desktop/shared/read'

/** One of the school's bells: a lesson, a break, a meal. */
export interface Period {
  name: string
  /** `HH:MM`; empty where the school's row has no such time. */
  start: string
  end: string
  /** `class` for a lesson; empty where the school does not say. */
  kind: string
  /** Its place in the day, as the school counts. */
  order: number
}

/** What a class has on one weekday in one period. */
export interface Course {
  id: string
  /** 1 for Monday to 7 for Sunday. */
  weekday: number
  /** The name of its period, which may be spelled otherwise than the bell's: compare them by `periodNameKey`. */
  period: string
  subject: string
  /** Times that the course brings itself, where the bells do not know them. */
  start: string
  end: string
  /** In which weeks it is held: `单周`, `1-8周`. Empty for all. */
  weeks: string
  /** Set for a course that is held only every second week. */
  turn?: 'odd' | 'even'
}

export const readPeriods = (rows: unknown): Period[] =>
  list(rows)
    .filter(isFields)
    .map((row) => ({
      name: firstText(row, 'period_name', 'periodName', 'label', 'name'),
      ...timesOf(row),
      kind: firstText(row, 'period_type', 'periodType').toLowerCase(),
      order: number(first(row, 'sort_order', 'sortOrder')) || 0,
    }))

export const readCourses = (rows: unknown): Course[] =>
  list(rows)
    .filter(isFields)
    .map((record) => ({
      id: firstText(record, 'id'),
      weekday: number(first(record, 'day_of_week', 'dayOfWeek')),
      period: firstText(record, 'period_name', 'periodName'),
      subject: firstText(record, 'subject_name', 'subjectName'),
      ...timesOf(record),
      ...weeksOf(record),
    }))

function weeksOf(course: Fields): Pick<Course, 'weeks' | 'turn'> {
  const type = firstText(course, 'week_type', 'weekType').toLowerCase()
  const rule = firstText(course, 'effective_weeks', 'effectiveWeeks', 'week_rule', 'weekRule')
  if (type === 'single') return { weeks: '单周', turn: 'odd' }
  if (type === 'double') return { weeks: '双周', turn: 'even' }
  if (type === 'custom') return { weeks: rule || '自定义周' }
  return { weeks: rule === 'all' ? '' : rule }
}

const timesOf = (row: Fields) => ({ start: clock(row, 'start_time', 'startTime', 'start'), end: clock(row, 'end_time', 'endTime', 'end') })

function clock(row: Fields, ...names: string[]): string {
  const time = firstText(row, ...names)
  return minutes(time) === undefined ? '' : time.replace(/^(\d+:\d\d).*$/s, '$1').padStart(5, '0')
}
