import { chinaMinutes, chinaWeekday, minutes } from '../../desktop/shared/china-time'
import { text } from '../../desktop/shared/read'
import { isLesson, readCourses, readPeriods } from './timetable-rows'

export type TodayCourse = { period: string; subject: string; start: string; end: string }

/** Today's lessons by the school's bells; without bells, by the courses' own times. */
export function todayCourses(courseRows: unknown, periodRows: unknown, at: number): TodayCourse[] {
  const courses = readCourses(courseRows).filter(({ weekday }) => weekday === chinaWeekday(at))
  const periods = readPeriods(periodRows).filter(isLesson)
  // Courses that take turns by the week share a period: the first of them stands.
  const byPeriod = new Map([...courses].reverse().map((course) => [periodNameKey(course.period), course]))
  const lessons = periods.length
    ? periods.map(({ name, start, end }) => ({ period: name, start, end, course: byPeriod.get(periodNameKey(name)) }))
    : courses
        .filter((course) => !course.period || course === byPeriod.get(periodNameKey(course.period)))
        .map((course) => ({ period: course.period, start: '', end: '', course }))

  return lessons
    .flatMap(({ period, start, end, course }) =>
      course ? { period, subject: course.subject || '未排课', start: start || course.start, end: end || course.end } : [],
    )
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

/** The lessons of the bells, in minutes since midnight. */
const lessonTimes = (periodRows: unknown) =>
  readPeriods(periodRows)
    .filter(isLesson)
    .map(({ start, end }) => ({ start: minutes(start) ?? Number.NaN, end: minutes(end) ?? Number.NaN }))

/** Whether a lesson is on by the school's bells. Its first and its last minute belong to it. */
export function isLessonTime(periodRows: unknown, at: number): boolean {
  const now = chinaMinutes(at)
  return lessonTimes(periodRows).some(({ start, end }) => start <= now && now <= end)
}

/** After a lesson the class first packs up and listens; before the next one it sits down. In minutes. */
export const BREAK = { after: 2, before: 1 }

/** Whether the class has a break, or its last lesson behind it. Without the school's bells nobody knows of any. */
export function isBreakTime(periodRows: unknown, at: number): boolean {
  const now = chinaMinutes(at)
  const lessons = lessonTimes(periodRows).map(({ start, end }) => ({ start: start - BREAK.before, end: end + BREAK.after }))
  return lessons.some(({ end }) => end <= now) && !lessons.some(({ start, end }) => start <= now && now < end)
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
