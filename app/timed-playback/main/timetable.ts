import type { ClassData } from '../../class-data/main'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { rows } from '../../desktop/shared/read'

/** The class's courses and the school's bells, as the school has them. */
export type Timetable = {
  courseRows: readonly unknown[]
  schoolRows: readonly unknown[]
  /** The school could not say whether this is still so. */
  isStale?: boolean
}

export type FetchTimetable = () => Promise<Outcome<Timetable>>

/** Reads them from the class's data, which asks the school only when it has to. */
export const createTimetable =
  (classData: Pick<ClassData, 'ensure' | 'read'>): FetchTimetable =>
  async () => {
    const isSameClass = await classData.ensure(['courses', 'periods'])
    const courses = classData.read('courses')
    const periods = classData.read('periods')
    if (!isSameClass || !courses.data || !periods.data) return failure('课表暂未同步')
    return { success: true, courseRows: rows(courses.data), schoolRows: rows(periods.data), isStale: courses.stale || periods.stale }
  }
