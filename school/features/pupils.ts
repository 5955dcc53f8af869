import { chinaDate } from '../../app/desktop/shared/china-time'
import type { ClassId, Ground } from '../ground'
import { ok } from '../http'
import { SCHOOL, SEATS } from '../sample'

declare module '../ground' {
  interface Features {
    pupils: ReturnType<typeof pupils>
  }
}

export interface Pupil {
  id: number
  name: string
  number: string
  row: number
  col: number
}

const CADRES = [
  ['班长', '协助老师管理班级日常，主持班会'],
  ['副班长', '检查课前准备，记录考勤'],
  ['学习委员', '收发作业，组织晨读'],
  ['劳动委员', '安排并检查值日'],
  ['体育委员', '整队，带领课间操'],
  ['文艺委员', '组织黑板报和文艺活动'],
  ['生活委员', '关心同学午餐与饮水'],
] as const

/** Who is in the class, and who has an office in it. */
export function pupils(ground: Ground) {
  const { now, findClass, byClass, routes } = ground
  const of = byClass(({ id, pupils, seatNumbers }) =>
    pupils.map(
      (name, index): Pupil => ({
        id: id * 100 + index + 1,
        name,
        number: seatNumbers?.[index + 1] ?? String(index + 1),
        row: Math.floor(index / SEATS.cols) + 1,
        col: (index % SEATS.cols) + 1,
      }),
    ),
  )

  /** The pupil at a place in the register, which begins anew after the last one. */
  function at(index: number, classId?: ClassId) {
    const all = of(classId)
    const pupil = all[index % all.length]
    if (!pupil) throw new Error(`${findClass(classId).name}没有学生`)
    return pupil
  }

  const today = () => chinaDate(now())

  // Today is always the birthday of one pupil, so that there is one to be seen.
  const birthday = (index: number) => {
    const two = (value: number) => String(value + 1).padStart(2, '0')
    return index === 8 ? `2016${today().slice(4)}` : `2017-${two(index % 12)}-${two(index % 27)}`
  }

  routes({
    'GET /api/v2/students': ({ classId }) =>
      ok(
        of(classId).map(({ id, name, number, row, col }, index) => ({
          id,
          name,
          seat_number: number,
          row_number: row,
          col_number: col,
          birth_date: birthday(index),
          status: 'active',
          current_class_id: classId,
          school_name: SCHOOL.name,
          todayStatus: ground.attendance.stateOf(id, classId),
        })),
      ),
    'GET /api/v2/class-cadres/class/:classId': ({ classId }) =>
      ok({
        cadres: CADRES.map(([role_name, duty_scope], index) => {
          const { id: student_id, name: student_name } = at(index * 5, classId)
          return { id: index + 1, role_name, student_id, student_name, duty_scope }
        }),
      }),
  })

  return {
    of,
    at,
    find(name: string, classId?: ClassId) {
      const pupil = of(classId).find((other) => other.name === name)
      if (!pupil) throw new Error(`${findClass(classId).name}没有叫“${name}”的学生`)
      return pupil
    },
  }
}
