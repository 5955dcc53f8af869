import { chinaDate, chinaWeekday } from '../app/desktop/shared/china-time'
import type { Frame } from './gateway'
import { type Handle, ok, type Routes, refuse } from './http'
import {
  BELLS,
  CADRES,
  DUTY_AREAS,
  HEAD_TEACHER_MESSAGE,
  HOMEWORK,
  SAFETY,
  SCHOOL,
  type SchoolClass,
  SEATS,
  TIMETABLE,
  TODOS,
} from './sample'

const DAY = 86_400_000
/**
 * Only the numbered lessons, without breaks and the like. A lesson's position here is its column
 * in `TIMETABLE`, so the order of `BELLS` decides which period a subject falls into.
 */
const LESSONS = BELLS.map(([name]) => name as string).filter((name) => name.startsWith('第'))
const SUBJECTS = ['语文', '数学', '英语']

export interface Todo {
  id: number
  title: string
  content: string
  status: string
}

export type ClassRecord = ReturnType<typeof createClassRecord>

interface ClassDataNeeds {
  now(): number
  /** Rises with every call, and over restarts too: the order of everything the school says. */
  next(): number
  push(classId: number, frame: Frame): void
}

/** What the school knows of one class. */
export function createClassRecord(schoolClass: SchoolClass, { now, next, push }: ClassDataNeeds) {
  const { id: classId, name: className } = schoolClass
  // Class 3 has the ids 301, 302 and so on, which stay apart from those of class 4 up to 100
  // pupils. Seats fill row by row: with eight columns, index 9 sits in row 2, column 2. `row` and
  // `col` change later, while the position in this array does not, and much below picks pupils by
  // position.
  const pupils = schoolClass.pupils.map((name, index) => ({
    id: classId * 100 + index + 1,
    name,
    number: String(index + 1),
    row: Math.floor(index / SEATS.cols) + 1,
    col: (index % SEATS.cols) + 1,
  }))
  // Days count from 1 for the first row of the timetable. A subject beyond the last lesson gets an
  // empty period name.
  const courses = TIMETABLE.flatMap((subjects, day) =>
    subjects.map((subject, lesson) => ({ day: day + 1, period: LESSONS[lesson] ?? '', subject })),
  )
  // Goes through the pupils in turn and starts over at the end of the list: with four areas, day 2
  // begins at index 4. This must come after `pupils`, which `pupilAt` reads. The entries hold the
  // pupil objects themselves, not copies.
  const duty = [1, 2, 3, 4, 5].flatMap((day) =>
    DUTY_AREAS.map((area, index) => ({ day, area, pupil: pupilAt((day - 1) * DUTY_AREAS.length + index) })),
  )
  const todos = TODOS.map(([title, content], index): Todo => ({ id: index + 1, title, content, status: 'active' }))
  // Taken from `next()` and not from the clock, so that two swaps within one millisecond still
  // differ. It is turned into a date further down, so it has to be a number that reads as
  // milliseconds.
  let seatsChangedAt = next()

  function pupilAt(index: number) {
    const pupil = pupils[index % pupils.length]
    if (!pupil) throw new Error(`${className} has no pupils`)
    return pupil
  }

  // Needs the exact name and takes the first match. The change methods call it before they alter
  // anything, so an unknown name leaves the class as it was.
  function findPupil(name: string) {
    const pupil = pupils.find((other) => other.name === name)
    if (!pupil) throw new Error(`${className}没有叫“${name}”的学生`)
    return pupil
  }

  const day = (offset = 0) => chinaDate(now() + offset * DAY)
  // On a Wednesday, weekday 3, the offset is -2, which leads back to Monday.
  const monday = () => day(1 - chinaWeekday(now()))

  // Shared by the route, the snapshot and the frame about a swap, so that all three show seats in
  // one shape.
  const seatLayout = () => ({
    class: { id: classId, class_name: className },
    layout: { ...SEATS, podiumPosition: 'top', isDefault: false },
    seats: pupils.map(({ id, name, number, row, col }) => ({
      student_id: id,
      student_name: name,
      row_number: row,
      col_number: col,
      seat_number: number,
      seat_type: 'normal',
    })),
  })

  // Ids are positions in `duty`. Replacing the pupil of an entry therefore keeps its id, and new
  // entries have to go to the end.
  const weeklyDuty = () =>
    duty.map(({ day, area, pupil }, index) => ({
      id: index + 1,
      day_of_week: day,
      student_id: pupil.id,
      student_name: pupil.name,
      duty_area: area,
    }))

  // Functions and not values, so each request sees the latest changes and today's date. A course
  // such as "A/B" alternates by week and becomes two rows: at index 4 they get the ids 9, for
  // single weeks, and 10, for double ones. Doubling the index leaves room for the second row.
  const routes: Record<string, () => unknown> = {
    '/schedules/course-schedules': () =>
      courses.flatMap(({ day, period, subject }, index) =>
        subject.split('/').map((name, turn, { length }) => ({
          id: index * 2 + turn + 1,
          day_of_week: day,
          period_name: period,
          subject_name: name,
          week_type: length === 1 ? 'all' : turn ? 'double' : 'single',
        })),
      ),
    '/schedules/school-schedules': () =>
      BELLS.map(([name, start, end], index) => ({
        id: index + 1,
        period_name: name,
        start_time: `${start}:00`,
        end_time: `${end}:00`,
        period_type: LESSONS.includes(name) ? 'class' : 'break',
        sort_order: index + 1,
      })),
    '/homework': () =>
      HOMEWORK.map(([subject, description], index) => ({
        id: index + 1,
        assign_date: day(),
        due_date: day(1),
        status: 'active',
        subject,
        description,
      })),
    '/student-homework': () =>
      [4, 18, 31].map((index) => ({
        id: index,
        class_id: classId,
        student_id: pupilAt(index).id,
        student_name: pupilAt(index).name,
        subject: '数学',
        title: '数学作业未交',
        description: '手工登记欠交',
        due_date: day(),
        status: 'overdue',
      })),
    '/class-todos/class/:id': () => ({ items: todos }),
    '/student-praise': () =>
      [
        [8, '主动帮助同学整理图书角'],
        [20, '课堂发言积极，思路清楚'],
      ].map(([index, content]) => ({
        id: index,
        praise_date: day(),
        student_id: pupilAt(Number(index)).id,
        student_name: pupilAt(Number(index)).name,
        content,
      })),
    '/daily-safety/current/:id': () => ({ id: 1, ...SAFETY, publishDate: day() }),
    '/head-teacher-messages/current/:id': () => ({ id: 1, ...HEAD_TEACHER_MESSAGE, publishDate: day() }),
    '/class-cadres/class/:id': () => ({
      cadres: CADRES.map(([role_name, duty_scope], index) => ({
        id: index + 1,
        role_name,
        student_name: pupilAt(index * 5).name,
        duty_scope,
      })),
    }),
    '/students': () =>
      pupils.map(({ id, name, number, row, col }, index) => ({
        id,
        name,
        seat_number: number,
        row_number: row,
        col_number: col,
        // Somebody always has a birthday.
        birth_date:
          index === 8
            ? `2016${day().slice(4)}`
            : `2017-${String((index % 12) + 1).padStart(2, '0')}-${String((index % 27) + 1).padStart(2, '0')}`,
        status: 'active',
        current_class_id: classId,
        school_name: SCHOOL.name,
      })),
    '/seats/display/:id': seatLayout,
    '/duty-students/weekly-schedule/:id': weeklyDuty,
    '/duty-students/display-config/:id': () => ({
      display_before_morning_reading: true,
      morning_reading_time: '08:00:00',
      display_before_noon_reading: true,
      noon_reading_time: '13:50:00',
      display_duration: 30,
    }),
    '/desktop-sync/checkins': () => ({
      tasks: [
        { id: 1, title: '每日阅读打卡', status: 'active', startDate: monday(), endDate: day(30), weekdays: [], cutoffTime: '20:00:00' },
      ],
    }),
    '/checkins/tasks/:task/stats': () => ({ counts: { submitted: pupils.length - 8, expected: pupils.length } }),
  }

  // The first ten pupils get 96 points down to 87. On a Wednesday the end is four days ahead, so
  // that the range covers Monday to Sunday.
  const ranking = () => ({
    startDate: monday(),
    endDate: day(7 - chinaWeekday(now())),
    ranking: pupils
      .slice(0, 10)
      .map(({ id, name }, index) => ({ student_id: id, student_name: name, class_name: className, total_points: 96 - index })),
  })

  /** What the school pushes whole instead of being asked. */
  const snapshots: Record<string, () => object> = {
    seatLayout,
    studentGroups: () => ({
      schemes: [
        {
          id: 1,
          name: '学习小组',
          groups: ['晨星', '远航', '拾光', '青松', '蓝鲸', '向阳'].map((name, group) => {
            // Deals the pupils out like cards: indexes 0, 6 and 12 join the first group, and the
            // first of them leads it. The 6 must equal the number of group names, or pupils would
            // be left out or groups stay empty.
            const members = pupils.filter((_, index) => index % 6 === group)
            return { name: `${name}组`, studentIds: members.map(({ id }) => id), leaderStudentId: members[0]?.id }
          }),
        },
      ],
    }),
    ranking,
    schoolRanking: ranking,
    // The numbers have to agree with each other: three subjects of 20 out of 24 make the grade's
    // 60 out of 72. A change to `SUBJECTS` needs new totals here.
    dailyCatalog: () => ({
      suggestedGrade: '三年级',
      grades: [{ value: '三年级', count: 60, total: 72 }],
      subjects: SUBJECTS.map((value) => ({ value, count: 20, total: 24 })),
      availability: SUBJECTS.map((value) => ({ value, grade: '三年级', subject: value, count: 20, total: 24 })),
      knowledgePoints: [{ value: '两位数乘法', grade: '三年级', subject: '数学', count: 12, total: 12 }],
      difficulties: [{ value: 'easy' }, { value: 'medium' }, { value: 'hard' }],
    }),
    attendanceToday: () => ({
      date: day(),
      totalStudents: pupils.length,
      leaves: [
        {
          student_id: pupilAt(4).id,
          student_name: pupilAt(4).name,
          attendance_date: day(),
          attendance_unit: 'day',
          session_type: 'full_day',
          remarks: '发烧',
        },
      ],
      absences: [],
    }),
    // Takes the rows of today's weekday from the weekly plan and gives the area under a second
    // name too. On a day without duty the list is empty.
    dutyToday: () => ({
      date: day(),
      leader_name: pupilAt(15).name,
      items: weeklyDuty()
        .filter(({ day_of_week }) => day_of_week === chinaWeekday(now()))
        .map((row) => ({ ...row, duty_area_name: row.duty_area })),
    }),
  }

  // Every call takes a new version, even when the data are the same. `updatedAt` of the seats is
  // the time of the last swap instead, so asking again does not make an old layout look new. A
  // module without an entry in `snapshots` has null as its data.
  const snapshot = (module: string, beside: object = {}): Frame => ({
    type: 'class.data.snapshot',
    module,
    classId: String(classId),
    available: true,
    version: next(),
    updatedAt: new Date(module === 'seatLayout' ? seatsChangedAt : now()).toISOString(),
    data: snapshots[module]?.() ?? null,
    ...beside,
  })

  // Names what has changed, by scope; the new data travel along only if the caller puts them in
  // `beside`.
  const announce = (scopes: string[], beside: object = {}) =>
    push(classId, { type: 'class.data.updated', classId: String(classId), scopes, updatedAt: new Date(now()).toISOString(), ...beside })

  // `courses`, `duty` and `seats` are the live arrays, not copies. Code that writes to them
  // changes what the routes answer, without any push.
  return {
    ...schoolClass,
    routes,
    snapshot,
    snapshotModules: Object.keys(snapshots),
    lessons: LESSONS,
    courses,
    duty,
    seats: pupils,

    // Day and period together identify a lesson; if there is none yet, it is added at the end.
    changeTimetable(weekday: number, period: string, subject: string) {
      const course = courses.find((other) => other.day === weekday && other.period === period)
      if (course) course.subject = subject
      else courses.push({ day: weekday, period, subject })
      announce(['courses'])
    },
    /** Two pupils change places. */
    changeSeats(first: string, second: string) {
      const [one, other] = [findPupil(first), findPupil(second)]
      // Copied before the first assignment, which overwrites them. From (1, 2) and (3, 4) both
      // pupils would otherwise end at (3, 4).
      const { row, col } = one
      Object.assign(one, { row: other.row, col: other.col })
      Object.assign(other, { row, col })
      // Must come before `announce`, whose frame carries this as the version of the layout.
      seatsChangedAt = next()
      announce(['seats'], { seatLayout: seatLayout(), seatLayoutVersion: new Date(seatsChangedAt).toISOString() })
    },
    changeDuty(weekday: number, area: string, name: string) {
      const pupil = findPupil(name)
      const post = duty.find((other) => other.day === weekday && other.area === area)
      if (post) post.pupil = pupil
      else duty.push({ day: weekday, area, pupil })
      announce(['weekly-duty'])
      // Sent after the change, so that it holds the new name, and on every change, whichever
      // weekday it concerns.
      push(classId, snapshot('dutyToday', { reason: 'changed' }))
    },
    changeTodo(todo: Partial<Todo> & { title: string }) {
      const item = { id: todos.length + 1, content: '', status: 'active', ...todo }
      todos.splice(0, todos.length, item, ...todos.filter(({ id }) => id !== item.id))
      push(classId, {
        type: 'class.todo.updated',
        classId: String(classId),
        action: item.status === 'deleted' ? 'deleted' : 'updated',
        item,
      })
    },
  }
}

/** The routes that clients read a class's data from; each names its class in its path or its query. */
export function classDataRoutes(
  classes: ClassRecord[],
  mayUse: (token: string, classId: string) => boolean,
  noticesOf: (classId: number) => object[],
): Routes {
  // Makes a handler out of a function that reads a record. The access check runs before the
  // reader, so no data are gathered for a token that may not see them.
  const answer =
    (read: (record: ClassRecord) => unknown): Handle =>
    ({ part, query, token }) => {
      const classId = part.id ?? query.get('classId') ?? query.get('class_id')
      // The details of a check-in name their task alone.
      const record =
        classId === null ? classes.find(({ id }) => mayUse(token, String(id))) : classes.find(({ id }) => String(id) === classId)
      // An unknown class and a forbidden one get the same answer.
      if (!record || !mayUse(token, String(record.id))) return refuse(401, '登录已过期，请重新登录')
      const data = read(record)
      // Paging applies to lists, and only when a limit is asked for; objects are returned whole.
      if (!Array.isArray(data) || !query.has('limit')) return ok(data)
      const pageSize = Number(query.get('limit'))
      // Pages count from 1: page 2 with a limit of 20 starts at index 20. The total in the reply
      // is that of the whole list, not of the page.
      const start = (Number(query.get('page') ?? 1) - 1) * pageSize
      return ok(data.slice(start, start + pageSize), { pagination: { total: data.length, pageSize } })
    }
  // The first class stands for all, since every record is built with the same paths. Each request
  // then reads from the record of its own class.
  const paths = Object.keys(classes[0]?.routes ?? {})
  return {
    ...Object.fromEntries(paths.map((path) => [`GET /api/v2${path}`, answer((record) => record.routes[path]?.())])),
    'GET /api/v2/broadcasts/desktop-notices/:id': answer(({ id }) => noticesOf(id)),
  }
}
