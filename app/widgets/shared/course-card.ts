import { lessonState, lessonsOfDay, type Timetable } from '../../class-data/shared/lessons'
import type { CallPupil } from '../../class-data/shared/pupils'
import { NO_AREA, weeklyDutyRows } from '../../class-tools/shared/class-posts'
import { chinaMinutes, chinaWeekday, minutes } from '../../desktop/shared/china-time'
import { fields, firstText, isFields, number } from '../../desktop/shared/read'

export type CourseCardView = 'collapsed' | 'schedule' | 'function' | 'duty'
export type CardLesson = { subject: string; start: string; end: string }

/** Every lesson that the bells of the day have; where none is taught, the class works by itself. On a day without any course it is free. */
export function cardLessons(timetable: Timetable, at: number): CardLesson[] {
  const lessons = lessonsOfDay(timetable, at)
  if (!lessons.some(({ subject }) => subject)) return []
  return lessons.map(({ subject, start, end }) => ({ subject: subject || '自习', start, end }))
}

export const dutyOfDay = (weeklyDuty: unknown, called: CallPupil, at: number) =>
  weeklyDutyRows(weeklyDuty, called)
    .filter(({ weekday }) => weekday === chinaWeekday(at))
    .map(({ student, area }) => ({ student, area: area === NO_AREA ? '值日' : area }))

/** The view that the card turns to by itself: small in a lesson, the day's lessons in a break. */
export function viewByItself(lessons: readonly CardLesson[], at: number, autoExpand: boolean): CourseCardView | undefined {
  const { current, next } = lessonState(lessons, at)
  if (current) return 'collapsed'
  return next && autoExpand ? 'schedule' : undefined
}

/** A reminder of the class's duty, and before which reading it comes. */
export type DutyReminder = { reading: 'morning' | 'noon'; time: string; seconds: number }

const READINGS = ['morning', 'noon'] as const
const DEFAULTS = {
  display_before_morning_reading: true,
  morning_reading_time: '06:30:00',
  display_before_noon_reading: true,
  noon_reading_time: '12:30:00',
}

/** The reminder that is due in this very minute, the last one before a reading. */
export function dueReminder(config: unknown, at: number): DutyReminder | undefined {
  const given = isFields(config) ? config : DEFAULTS
  for (const reading of READINGS) {
    const time = firstText(given, `${reading}_reading_time`).slice(0, 5)
    const begins = minutes(time)
    const isOn = !['', '0', 'false'].includes(`${fields(given)[`display_before_${reading}_reading`] ?? ''}`)
    if (isOn && begins !== undefined && (begins + 1439) % 1440 === chinaMinutes(at)) {
      return { reading, time, seconds: number(fields(given).display_duration) || 30 }
    }
  }
  return undefined
}
