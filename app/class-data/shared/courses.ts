import { chinaMinutes, chinaWeekday, minutes } from '../../desktop/shared/china-time'
import { between, type Fields, first, firstText, isFields, list, number, text } from '../../desktop/shared/read'

export type TodayCourse = { period: string; subject: string; start: string; end: string }

/** Today's lessons by the school's bells; without bells, by the courses' own times. */
export function todayCourses(courseRows: unknown, periodRows: unknown, at: number): TodayCourse[] {
  const weekday = chinaWeekday(at)
  const courses = list(courseRows).filter((row) => isFields(row) && number(first(row, 'day_of_week', 'dayOfWeek')) === weekday)
  const periods = list(periodRows).filter(isLesson)
  // Courses that take turns by the week share a period: the first of them stands.
  const byPeriod = new Map([...courses].reverse().map((course) => [nameKey(course), course]))
  const courseOf = (period: unknown) => byPeriod.get(nameKey(period))
  const lessons = periods.length
    ? periods.map((period) => ({ period, course: courseOf(period) }))
    : courses.filter((course) => !nameKey(course) || course === courseOf(course)).map((course) => ({ period: course, course }))

  return lessons
    .filter(({ course }) => course)
    .map(({ period, course }) => ({
      period: periodName(period),
      subject: firstText(course, 'subject_name', 'subjectName') || '未排课',
      start: clock(period, 'start_time', 'startTime') || clock(course, 'start_time', 'startTime'),
      end: clock(period, 'end_time', 'endTime') || clock(course, 'end_time', 'endTime'),
    }))
    .filter(({ start, end }) => start && start < end)
    .sort((one, other) => Number(minutes(one.start)) - Number(minutes(other.start)))
}

/** The lesson that runs and the one that comes next, of rows in the order of the day. */
export function courseState<Row extends { start: string; end: string }>(
  courses: readonly Row[],
  at: number,
): { current?: Row; next?: Row } {
  const now = chinaMinutes(at)
  const isBefore = (time: string) => now < (minutes(time) ?? Number.NaN)
  return {
    current: courses.find(({ start, end }) => minutes(start) !== undefined && !isBefore(start) && isBefore(end)),
    next: courses.find(({ start }) => isBefore(start)),
  }
}

/** Whether a lesson is on by the school's bells. Its first and its last minute belong to it. */
export function isLessonTime(periodRows: unknown, at: number): boolean {
  const now = chinaMinutes(at)
  const time = (row: unknown, ...names: string[]) => minutes(firstText(row, ...names)) ?? Number.NaN
  return list(periodRows).some(
    (row) => isLesson(row) && time(row, 'start_time', 'startTime') <= now && now <= time(row, 'end_time', 'endTime'),
  )
}

const DIGITS = '一二三四五六七八九'
const digit = (character: string) => DIGITS.indexOf(character) + 1

/** The same for 第 十一 节 and 第11节: schools write a period in either way. */
export function periodNameKey(name: unknown): string {
  return text(name)
    .replace(/\s/g, '')
    .replace(
      /([一二三四五六七八九]?)十([一二三四五六七八九]?)/g,
      (_, tens, units) => `${(tens ? digit(tens) : 1) * 10 + (units ? digit(units) : 0)}`,
    )
    .replace(/[一二三四五六七八九]/g, (character) => `${digit(character)}`)
}

/** The columns for `count` lessons that leave their text the largest in a box. */
export function courseGridLayout(width: number, height: number, count: number): { columns: number; fontSize: number } {
  if (!(count > 0 && width > 0 && height > 0)) return { columns: 1, fontSize: 16 }
  const gap = 5
  let best = { columns: 1, fontSize: 1 }
  for (let columns = 1; columns <= (height > width ? 1 : count); columns++) {
    const lines = Math.ceil(count / columns)
    const cellWidth = (width - (columns - 1) * gap) / columns
    const cellHeight = (height - (lines - 1) * gap) / lines
    const fontSize = Math.floor(between(Math.min((cellWidth - 12) / 5.5, (cellHeight - 8) / 2.5), 1, 32))
    if (fontSize > best.fontSize) best = { columns, fontSize }
  }
  return best
}

/** Whether a row of the school's bells is a lesson, not a break or a meal. One that does not say counts as a lesson. */
export const isLesson = (period: unknown): period is Fields => isFields(period) && ['', 'class'].includes(periodType(period))

/** The same for the week's timetable and the turns of the main window, which go only by bells that the school calls lessons. */
export const isDeclaredLesson = (period: unknown): period is Fields => periodType(period) === 'class'

const periodType = (period: unknown) => firstText(period, 'period_type', 'periodType').toLowerCase()

function periodName(row: unknown): string {
  return firstText(row, 'period_name', 'periodName')
}

function nameKey(row: unknown): string {
  return periodNameKey(periodName(row))
}

/** `HH:MM` of a row's time; empty when that is none. */
function clock(row: unknown, ...names: string[]): string {
  const time = firstText(row, ...names)
  return minutes(time) === undefined ? '' : time.replace(/^(\d+:\d\d).*$/s, '$1').padStart(5, '0')
}
