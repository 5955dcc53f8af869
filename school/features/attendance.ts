import { chinaDate } from '../../app/desktop/shared/china-time'
import type { ClassId, Ground } from '../ground'

declare module '../ground' {
  interface Features {
    attendance: ReturnType<typeof attendance>
  }
}

export type Attendance = 'present' | 'leave' | 'absent'

const WHOLE_DAY = { attendance_unit: 'day', session_type: 'full_day' }

/** Who is not here today. */
export function attendance({ now, byClass, pupils, snapshots, pushSnapshot }: Ground) {
  const today = () => chinaDate(now())
  const awayIn = byClass(({ id }) => [
    { pupil: pupils.at(4, id), state: 'leave' as Attendance, date: today(), details: { ...WHOLE_DAY, remarks: '发烧' } as object },
  ])
  const awayToday = (classId?: ClassId) => awayIn(classId).filter(({ date }) => date === today())

  const records = (classId: number, wanted: Attendance) =>
    awayToday(classId)
      .filter(({ state }) => state === wanted)
      .map(({ pupil, date, details }) => ({ student_id: pupil.id, student_name: pupil.name, attendance_date: date, ...details }))

  snapshots({
    attendanceToday: (classId) => ({
      data: {
        date: today(),
        totalStudents: pupils.of(classId).length,
        leaves: records(classId, 'leave'),
        absences: records(classId, 'absent'),
      },
    }),
  })

  return {
    onDesk: (classId: number) => awayToday(classId).map(({ pupil, state }) => ({ name: pupil.name, state })),
    /** The whole day, unless the record's details say otherwise: `{ attendance_unit: 'period', period_count: 2 }`. */
    mark(name: string, state: Attendance, details: object = WHOLE_DAY, classId?: ClassId) {
      const pupil = pupils.find(name, classId)
      const away = awayIn(classId)
      const others = away.filter((other) => other.pupil !== pupil)
      away.splice(0, away.length, ...others, ...(state === 'present' ? [] : [{ pupil, state, date: today(), details }]))
      pushSnapshot('attendanceToday', classId)
    },
  }
}
