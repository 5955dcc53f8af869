import { type Lesson, lessonState, lessonsOfDay, type Timetable } from '../../class-data/shared/lessons'
import { chinaMinutes, minutes } from '../../desktop/shared/china-time'

export type DayLesson = Lesson & { state: 'current' | 'next' | 'past' | 'later' }

export type LessonDay = {
  lessons: DayLesson[]
  /** The subjects of what runs and of what comes; only what is really taught. */
  current?: string
  next?: string
}

const NOTHING_TAUGHT = '未排课'

/** Today's lessons, and where the class is in them. A day without any subject has none. */
export function lessonDay(timetable: Timetable, at: number): LessonDay {
  const lessons = lessonsOfDay(timetable, at)
  const taught = lessons.filter(({ subject }) => subject)
  if (!taught.length) return { lessons: [] }
  const { current, next } = lessonState(taught, at)
  const isPast = ({ end }: Lesson) => (minutes(end) ?? Number.NaN) <= chinaMinutes(at)
  return {
    lessons: lessons.map((lesson) => ({
      ...lesson,
      period: lesson.period || '未标记',
      subject: lesson.subject || NOTHING_TAUGHT,
      state: lesson === current ? 'current' : lesson === next ? 'next' : isPast(lesson) ? 'past' : 'later',
    })),
    current: current?.subject,
    next: next?.subject,
  }
}
