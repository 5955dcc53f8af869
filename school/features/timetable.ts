import type { ClassId, Ground } from '../ground'
import { ok } from '../http'

declare module '../ground' {
  interface Features {
    timetable: ReturnType<typeof timetable>
  }
}

/** Name, begin, end; lessons are what has a number. */
const BELLS = [
  ['早读', '08:00', '08:20'],
  ['第一节', '08:30', '09:10'],
  ['第二节', '09:20', '10:00'],
  ['大课间', '10:00', '10:30'],
  ['第三节', '10:30', '11:10'],
  ['第四节', '11:20', '12:00'],
  ['午休', '12:00', '13:50'],
  ['第五节', '14:00', '14:40'],
  ['第六节', '14:50', '15:30'],
  ['课后服务', '15:40', '16:40'],
] as const

const LESSONS = BELLS.map(([name]) => name as string).filter((name) => name.startsWith('第'))

/** Monday to Friday, first to sixth lesson; `/` parts odd and even weeks. */
const SUBJECTS = [
  ['语文', '数学', '英语', '体育', '美术', '班会'],
  ['数学', '语文', '科学', '音乐', '道德与法治', '体育'],
  ['语文', '数学', '英语', '信息科技', '书法/阅读', '劳动'],
  ['数学', '英语', '语文', '体育', '科学', '美术'],
  ['语文', '语文', '数学', '音乐', '综合实践', '心理健康/安全教育'],
]

/** What is taught when. */
export function timetable({ byClass, routes, announce }: Ground) {
  const coursesOf = byClass(() =>
    SUBJECTS.flatMap((subjects, day) => subjects.map((subject, lesson) => ({ day: day + 1, period: LESSONS[lesson] ?? '', subject }))),
  )

  routes({
    'GET /api/v2/schedules/course-schedules': ({ classId }) =>
      ok(
        coursesOf(classId).flatMap(({ day, period, subject }, index) =>
          subject.split('/').map((name, turn, { length }) => ({
            id: index * 2 + turn + 1,
            day_of_week: day,
            period_name: period,
            subject_name: name,
            week_type: length === 1 ? 'all' : turn ? 'double' : 'single',
          })),
        ),
      ),
    'GET /api/v2/schedules/school-schedules': () =>
      ok(
        BELLS.map(([name, start, end], index) => ({
          id: index + 1,
          period_name: name,
          start_time: `${start}:00`,
          end_time: `${end}:00`,
          period_type: LESSONS.includes(name) ? 'class' : 'break',
          sort_order: index + 1,
        })),
      ),
  })

  return {
    onDesk: (classId: number) => ({ lessons: LESSONS, courses: coursesOf(classId) }),
    change(day: number, period: string, subject: string, classId?: ClassId) {
      const courses = coursesOf(classId)
      const course = courses.find((other) => other.day === day && other.period === period)
      if (course) course.subject = subject
      else courses.push({ day, period, subject })
      announce(['courses'], classId)
    },
  }
}
