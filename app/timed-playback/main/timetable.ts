import type { ClassData } from '../../class-data/main'
import { type Clock, pause } from '../../desktop/main/clock'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { rows } from '../../desktop/shared/read'

/** The class's courses and the school's bells, as the school has them. */
export type Timetable = {
  courseRows: readonly unknown[]
  schoolRows: readonly unknown[]
  /** The school has not said whether this is still so. */
  isStale?: boolean
}

/** `isAwaited`: a teacher stands before the screen, and takes what this PC knows if the school is slow. */
export type FetchTimetable = (how?: { isAwaited?: boolean }) => Promise<Outcome<Timetable>>

const PATIENCE_MS = 1000

/** Reads them from the class's data, which asks the school only when it has to. */
export const createTimetable =
  ({ clock, classData }: { clock: Clock; classData: Pick<ClassData, 'ensure' | 'read'> }): FetchTimetable =>
  async ({ isAwaited = false } = {}) => {
    const read = () => [classData.read('courses'), classData.read('periods')] as const
    const reading = classData.ensure(['courses', 'periods'])
    const isKnown = read().every(({ data }) => data)
    const isSameClass = await (isAwaited && isKnown ? Promise.race([reading, pause(clock, PATIENCE_MS).then(() => true)]) : reading)
    const [courses, periods] = read()
    if (!isSameClass || !courses.data || !periods.data) return failure('课表暂未同步')
    return { success: true, courseRows: rows(courses.data), schoolRows: rows(periods.data), isStale: courses.stale || periods.stale }
  }
