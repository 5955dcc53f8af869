import { chinaDate, chinaWeekday } from '../../app/desktop/shared/china-time'
import type { Ground } from '../ground'
import { ok } from '../http'
import { DAY } from '../sample'

const PRAISE = [
  [8, '主动帮助同学整理图书角'],
  [20, '课堂发言积极，思路清楚'],
] as const

/** What pupils are praised for, and who leads. */
export function points({ now, findClass, pupils, routes, snapshots }: Ground) {
  const ranking = (classId: number) => {
    const monday = now() + (1 - chinaWeekday(now())) * DAY
    const leaders = pupils.of(classId).slice(0, 10)
    return {
      data: {
        startDate: chinaDate(monday),
        endDate: chinaDate(monday + 6 * DAY),
        ranking: leaders.map(({ id, name }, index) => ({
          student_id: id,
          student_name: name,
          class_name: findClass(classId).name,
          total_points: 96 - index,
        })),
      },
    }
  }

  routes({
    'GET /api/v2/student-praise': ({ classId }) =>
      ok(
        PRAISE.map(([index, content]) => ({
          id: index,
          praise_date: chinaDate(now()),
          student_id: pupils.at(index, classId).id,
          student_name: pupils.at(index, classId).name,
          content,
        })),
      ),
  })
  snapshots({ ranking, schoolRanking: ranking })
}
