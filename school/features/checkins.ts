import { chinaDate, chinaWeekday } from '../../app/desktop/shared/china-time'
import type { Ground } from '../ground'
import { ok } from '../http'
import { DAY } from '../sample'

/** What pupils do each day and say that they did. */
export function checkins({ now, pupils, routes }: Ground) {
  const day = (offset: number) => chinaDate(now() + offset * DAY)

  routes({
    'GET /api/v2/desktop-sync/checkins': () =>
      ok({
        tasks: [
          {
            id: 1,
            title: '每日阅读打卡',
            status: 'active',
            startDate: day(1 - chinaWeekday(now())),
            endDate: day(30),
            weekdays: [],
            cutoffTime: '20:00:00',
          },
        ],
      }),
    'GET /api/v2/checkins/tasks/:task/stats': ({ classId }) => {
      const expected = pupils.of(classId).length
      return ok({ counts: { submitted: expected - 8, expected } })
    },
  })
}
