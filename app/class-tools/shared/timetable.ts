import { periodNameKey } from '../../class-data/shared/courses'
import { type Course, isDeclaredLesson, readCourses, readPeriods } from '../../class-data/shared/timetable-rows'
import { chinaMinutes, chinaWeekday, minutes } from '../../desktop/shared/china-time'
import { type Fields, firstText } from '../../desktop/shared/read'

/** What a class has in one period of one weekday. */
export type TimetableCell = {
  /** Empty when there is nothing. */
  subjectName: string
  /** More than one when they take turns by the week. */
  courses: { subject: string; weekLabel: string }[]
}

/** One lesson of the day, with its cells from Monday to Sunday. */
export type WeeklyTimetableRow = { periodName: string; startTime: string; endTime: string; days: TimetableCell[] }

export type Lesson = Pick<WeeklyTimetableRow, 'startTime' | 'endTime'> & Pick<TimetableCell, 'subjectName'>

/** The whole week as a table: the bells say which lessons there are, the courses what is taught in them. */
export function buildWeeklyRows(courseRows: unknown, periodRows: unknown): WeeklyTimetableRow[] {
  const slots = new Map<string, Course[]>()
  for (const course of readCourses(courseRows)) {
    const slot = `${course.weekday} ${periodNameKey(course.period)}`
    slots.set(slot, [...(slots.get(slot) ?? []), course])
  }
  return readPeriods(periodRows)
    .filter(isDeclaredLesson)
    .sort((one, other) => one.order - other.order)
    .map(({ name, start, end }) => ({
      periodName: name,
      startTime: start,
      endTime: end,
      days: [1, 2, 3, 4, 5, 6, 7].map((weekday) => cell(slots.get(`${weekday} ${periodNameKey(name)}`) ?? [])),
    }))
}

/** The lesson that runs now, its last minute included. */
export function findCurrentCourseFromRows(rows: readonly WeeklyTimetableRow[], at: number): Lesson | undefined {
  const now = chinaMinutes(at)
  return lessonsOfDay(rows, at).find(
    ({ startTime, endTime }) => now >= (minutes(startTime) ?? Number.NaN) && now <= (minutes(endTime) ?? Number.NaN),
  )
}

export function findNextCourseFromRows(rows: readonly WeeklyTimetableRow[], at: number): Lesson | undefined {
  const now = chinaMinutes(at)
  return lessonsOfDay(rows, at).find(({ startTime }) => now < (minutes(startTime) ?? Number.NaN))
}

function lessonsOfDay(rows: readonly WeeklyTimetableRow[], at: number): Lesson[] {
  const today = chinaWeekday(at) - 1
  return rows
    .map(({ startTime, endTime, days }) => ({ startTime, endTime, subjectName: days[today]?.subjectName ?? '' }))
    .filter(({ subjectName }) => subjectName)
}

function cell(held: readonly Course[]): TimetableCell {
  const courses = held
    .map(({ subject, record }) => ({ subject, weekLabel: getCourseWeekLabel(record) }))
    .filter(({ subject, weekLabel }) => subject || weekLabel)
  return { courses, subjectName: courses.map(getCourseSubjectText).join(' / ') }
}

const getCourseSubjectText = ({ subject, weekLabel }: TimetableCell['courses'][number]) => subject + (weekLabel && `（${weekLabel}）`)

/** In which weeks a course is held; empty when in all. */
function getCourseWeekLabel(course: Fields): string {
  const type = firstText(course, 'week_type', 'weekType').toLowerCase()
  const rule = firstText(course, 'effective_weeks', 'effectiveWeeks', 'week_rule', 'weekRule')
  if (type === 'single') return '单周'
  if (type === 'double') return '双周'
  if (type === 'custom') return rule || '自定义周'
  return rule === 'all' ? '' : rule
}
