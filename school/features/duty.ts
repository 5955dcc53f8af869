import { chinaDate, chinaWeekday } from '../../app/desktop/shared/china-time'
import type { ClassId, Ground } from '../ground'
import { ok } from '../http'

declare module '../ground' {
  interface Features {
    duty: ReturnType<typeof duty>
  }
}

const AREAS = ['黑板与讲台', '扫地', '拖地', '门窗与电源', '图书角']

/** Who cleans what on which day. */
export function duty({ now, byClass, pupils, routes, snapshots, announce, pushSnapshot }: Ground) {
  const postsOf = byClass(({ id }) =>
    [1, 2, 3, 4, 5].flatMap((day) => AREAS.map((area, index) => ({ day, area, pupil: pupils.at((day - 1) * AREAS.length + index, id) }))),
  )

  const week = (classId: number) =>
    postsOf(classId).map(({ day, area, pupil }, index) => ({
      id: index + 1,
      day_of_week: day,
      student_id: pupil.id,
      student_name: pupil.name,
      duty_area: area,
    }))

  const today = (classId: number) =>
    week(classId)
      .filter(({ day_of_week }) => day_of_week === chinaWeekday(now()))
      .map((row) => ({ ...row, duty_area_name: row.duty_area }))

  routes({
    'GET /api/v2/duty-students/weekly-schedule/:classId': ({ classId }) => ok(week(classId)),
    'GET /api/v2/duty-students/display-config/:classId': () =>
      ok({
        display_before_morning_reading: true,
        morning_reading_time: '08:00:00',
        display_before_noon_reading: true,
        noon_reading_time: '13:50:00',
        display_duration: 30,
      }),
  })
  snapshots({
    dutyToday: (classId) => ({
      data: {
        date: chinaDate(now()),
        leader_name: pupils.at(15, classId).name,
        items: today(classId),
      },
    }),
  })

  return {
    /** Who cleans today, one row for each area. */
    today,
    onDesk: (classId: number) => postsOf(classId).map(({ day, area, pupil }) => ({ day, area, name: pupil.name })),
    change(day: number, area: string, name: string, classId?: ClassId) {
      const posts = postsOf(classId)
      const pupil = pupils.find(name, classId)
      const post = posts.find((other) => other.day === day && other.area === area)
      if (post) post.pupil = pupil
      else posts.push({ day, area, pupil })
      announce(['weekly-duty'], classId)
      pushSnapshot('dutyToday', classId)
    },
  }
}
