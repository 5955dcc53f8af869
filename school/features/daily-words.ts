import { chinaDate } from '../../app/desktop/shared/china-time'
import type { Ground } from '../ground'
import { ok } from '../http'
import { HEAD_TEACHER_MESSAGE, SAFETY } from '../sample'

/** What hangs on the wall today: a word on safety and one of the head teacher. */
export function dailyWords({ now, routes }: Ground) {
  const today = () => chinaDate(now())
  routes({
    'GET /api/v2/daily-safety/current/:classId': () => ok({ id: 1, ...SAFETY, publishDate: today() }),
    'GET /api/v2/head-teacher-messages/current/:classId': () => ok({ id: 1, ...HEAD_TEACHER_MESSAGE, publishDate: today() }),
  })
}
