/*
 * Keeps each class's bells and courses, serves them as schedules, and lets the desk change a
 * subject or shift the day. Bells are minutes since midnight, and a course is tied to its lesson
 * by weekday and name rather than by time. So shifting the bells takes the courses along without
 * touching them. What runs at the moment is worked out from the clock at each call.
 */
import { chinaMinutes, chinaWeekday, clockOf, minutes } from '../../app/desktop/shared/china-time'
import { between } from '../../app/desktop/shared/read'
import type { ClassId, Ground } from '../ground'
import { ok } from '../http'

declare module '../ground' {
  interface Features {
    timetable: ReturnType<typeof timetable>
  }
}

/** Name, begin and end of each bell. Those called 节 are lessons. */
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

/** Monday to Friday, first to sixth lesson; `/` parts odd and even weeks. */
const SUBJECTS = [
  ['语文', '数学', '英语', '体育', '美术', '班会'],
  ['数学', '语文', '科学', '音乐', '道德与法治', '体育'],
  ['语文', '数学', '英语', '信息科技', '书法/阅读', '劳动'],
  ['数学', '英语', '语文', '体育', '科学', '美术'],
  ['语文', '语文', '数学', '音乐', '综合实践', '心理健康/安全教育'],
]

/** The day of the upper classes, who come back in the evening. */
const LONG_BELLS = [
  ['早读', '07:00', '07:30'],
  ['第一节', '07:40', '08:20'],
  ['第二节', '08:30', '09:10'],
  ['第三节', '09:20', '10:00'],
  ['第四节', '10:20', '11:00'],
  ['第五节', '11:10', '11:50'],
  ['第六节', '13:50', '14:30'],
  ['第七节', '14:40', '15:20'],
  ['第八节', '15:30', '16:10'],
  ['第九节', '16:20', '17:00'],
  ['第十节', '17:10', '17:50'],
  ['晚自习第一节', '18:40', '19:25'],
  ['晚自习第二节', '19:35', '20:20'],
  ['晚自习第三节', '20:30', '21:15'],
  ['晚自习第四节', '21:25', '22:10'],
] as const

/**
 * One line for each day, split at the spaces into fourteen subjects for the fourteen lessons of
 * the long day. A space within a subject would push all later ones of that day along by a lesson.
 */
const LONG_SUBJECTS = [
  '语文 数学 英语 物理 化学 生物 历史 地理 体育与健康 班会 语文 数学 自习 自习',
  '数学 语文 物理 英语 思想政治 地理 化学 音乐/美术 生物 自习 英语 物理 自习 自习',
  '英语 数学 语文 化学 历史 物理 通用技术/信息技术 思想政治 体育与健康 自习 数学 化学 自习 自习',
  '语文 英语 数学 生物 地理 历史 物理 化学 心理健康教育 自习 英语 生物 自习 自习',
  '数学 物理 英语 语文 化学 生物 思想政治 体育与健康 综合实践活动 班会 语文 历史 自习 自习',
].map((day) => day.split(' '))

/**
 * Goes by the last character: 晚自习第一节 is a lesson, 大课间 and 课后服务 are not.
 */
const isLesson = ({ name }: { name: string }) => name.endsWith('节')

/**
 * 23:59, or 1439.
 */
const LAST_MINUTE = 24 * 60 - 1

/** What is taught when. */
export function timetable({ now, byClass, routes, announce }: Ground) {
  // Builds new objects from the constants, because `moveBells` alters bells in place and must not
  // alter the constants.
  const bellsOf = byClass(({ grade }) =>
    (grade === '高一' ? LONG_BELLS : BELLS).map(([name, start, end]) => ({
      name: name as string,
      start: minutes(start) ?? 0,
      end: minutes(end) ?? 0,
    })),
  )
  const lessonsOf = (classId?: ClassId) => bellsOf(classId).filter(isLesson)
  // Pairs subjects with lessons by position, leaving out breaks: the second subject of Monday
  // belongs to 第二节, though that is the third bell.
  const coursesOf = byClass(({ id, grade }) =>
    (grade === '高一' ? LONG_SUBJECTS : SUBJECTS).flatMap((subjects, day) =>
      subjects.map((subject, lesson) => ({ day: day + 1, period: lessonsOf(id)[lesson]?.name ?? '', subject })),
    ),
  )

  // A subject with `/` becomes two rows, the first for odd weeks and the second for even ones. Two
  // ids are set aside for each course, so they stay unique up to two parts: 书法/阅读 on Wednesday has
  // index 16 and gets 33 and 34.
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
    'GET /api/v2/schedules/school-schedules': ({ classId }) =>
      ok(
        bellsOf(classId).map((bell, index) => ({
          id: index + 1,
          period_name: bell.name,
          start_time: `${clockOf(bell.start)}:00`,
          end_time: `${clockOf(bell.end)}:00`,
          period_type: isLesson(bell) ? 'class' : 'break',
          sort_order: index + 1,
        })),
      ),
  })

  // The end is not part of the lesson: one from 08:30 to 09:10 no longer runs at 09:10.
  const lessonAt = (minute: number, classId?: ClassId) => lessonsOf(classId).find(({ start, end }) => start <= minute && minute < end)
  const courseAt = (day: number, period: string, classId?: ClassId) =>
    coursesOf(classId).find((course) => course.day === day && course.period === period)

  /** Moves all bells from one moment of the day on, and cuts short what would last into them. */
  function moveBells(from: number, to: number, classId?: ClassId) {
    // Moving 09:20 to 09:00 makes 第二节 run from 09:00 to 09:40 and cuts the end of 第一节 from 09:10
    // to 09:00. A bell lying wholly between the two moments shrinks to no length. Moving later
    // leaves earlier bells alone, and nothing passes 23:59.
    const moved = (minute: number) => (minute >= from ? between(minute + to - from, 0, LAST_MINUTE) : Math.min(minute, to))
    for (const bell of bellsOf(classId)) Object.assign(bell, { start: moved(bell.start), end: moved(bell.end) })
    announce(['schedules'], classId)
  }

  return {
    onDesk(classId: number) {
      // Undefined during breaks and outside the school day, and then `running` is too.
      const running = lessonAt(chinaMinutes(now()), classId)
      return {
        lessons: lessonsOf(classId).map(({ name, start, end }) => ({ name, time: `${clockOf(start)}–${clockOf(end)}` })),
        courses: coursesOf(classId),
        running: running && { name: running.name, subject: courseAt(chinaWeekday(now()), running.name, classId)?.subject ?? '' },
      }
    },
    change(day: number, period: string, subject: string, classId?: ClassId) {
      const course = courseAt(day, period, classId)
      // Alters the stored course itself. A day or period without one, such as a weekend, gets a
      // new course.
      if (course) course.subject = subject
      else coursesOf(classId).push({ day, period, subject })
      announce(['courses'], classId)
    },
    /** Lets the next lesson begin now, or in some minutes, and the rest of the day follow it. */
    beginLesson(inMinutes = 0, classId?: ClassId) {
      const at = chinaMinutes(now()) + inMinutes
      // Looks for a start after the wanted moment, not after now: at 08:25 with ten minutes to go,
      // 第一节 at 08:30 is passed over for 第二节. Once no lesson is left, the last one is held again.
      const lesson = lessonsOf(classId).find(({ start }) => start > at) ?? lessonsOf(classId).at(-1)
      if (!lesson) return
      const today = chinaWeekday(now())
      // On a Saturday too there is a lesson to look at.
      if (!courseAt(today, lesson.name, classId)) coursesOf(classId).push({ day: today, period: lesson.name, subject: '语文' })
      moveBells(lesson.start, at, classId)
    },
    /** Lets the lesson that runs end now, or in some minutes, and the rest of the day follow it. */
    endLesson(inMinutes = 0, classId?: ClassId) {
      const lesson = lessonAt(chinaMinutes(now()), classId)
      if (!lesson) throw new Error('现在没有上课')
      // Starting from the lesson's end also moves a break that begins at that minute: ending 第二节
      // at 09:50 instead of 10:00 makes 大课间 run from 09:50 to 10:20.
      moveBells(lesson.end, chinaMinutes(now()) + inMinutes, classId)
    },
  }
}
