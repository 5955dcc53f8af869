import { buildWeeklyRows, findCurrentCourseFromRows, findNextCourseFromRows } from '../../class-tools/shared/timetable'
import { chinaMinutes, chinaWeekday, minutes } from '../../desktop/shared/china-time'

export type DayLesson = { periodName: string; time: string; subject: string; state: 'current' | 'next' | 'past' | 'later' }

export type LessonDay = {
  lessons: DayLesson[]
  /** The subjects of what runs and of what comes; only what is really taught. */
  current?: string
  next?: string
}

const NOTHING_TAUGHT = '未排课'

/** Today's lessons in the order of the bells. A day without any subject has none. */
export function lessonsOfDay(courses: unknown, periods: unknown, at: number): LessonDay {
  const rows = buildWeeklyRows(courses, periods)
  const day = chinaWeekday(at) - 1
  if (!rows.some(({ days }) => days[day]?.subjectName)) return { lessons: [] }
  const current = findCurrentCourseFromRows(rows, at)
  const next = findNextCourseFromRows(rows, at)
  const now = chinaMinutes(at)
  const lessons = rows
    .filter(({ startTime, endTime }) => startTime && endTime)
    .map(({ periodName, startTime, endTime, days }): DayLesson => {
      const isPast = (minutes(endTime) ?? Number.NaN) < now
      const state = startTime === current?.startTime ? 'current' : startTime === next?.startTime ? 'next' : isPast ? 'past' : 'later'
      return {
        periodName: periodName || '未标记',
        time: `${startTime}-${endTime}`,
        subject: days[day]?.subjectName || NOTHING_TAUGHT,
        state,
      }
    })
  return { lessons, current: current?.subjectName, next: next?.subjectName }
}
