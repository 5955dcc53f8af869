import { lessonsOfWeek, subjectsOf } from '../../class-data/shared/lessons'

/** What a class has in one period of one weekday. */
export type TimetableCell = {
  /** Empty when there is nothing. */
  subjectName: string
  /** More than one when they take turns by the week. */
  courses: { subject: string; weekLabel: string }[]
}

/** One lesson of the day, with its cells from Monday to Sunday. */
export type WeeklyTimetableRow = { periodName: string; startTime: string; endTime: string; days: TimetableCell[] }

/** The whole week as a table: the bells say which lessons there are, the courses what is taught in them, in whichever week. */
export const buildWeeklyRows = (courseRows: unknown, periodRows: unknown): WeeklyTimetableRow[] =>
  lessonsOfWeek(courseRows, periodRows).map(({ period, start, end, days }) => ({
    periodName: period,
    startTime: start,
    endTime: end,
    days: days.map((held) => ({
      courses: held.map(({ subject, weeks }) => ({ subject, weekLabel: weeks })).filter(({ subject, weekLabel }) => subject || weekLabel),
      subjectName: subjectsOf(held),
    })),
  }))
