import { chinaDate } from '../../app/desktop/shared/china-time'
import type { Ground } from '../ground'

/** Who is not here today. */
export function attendance({ now, pupils, snapshots }: Ground) {
  snapshots({
    attendanceToday: (classId) => ({
      data: {
        date: chinaDate(now()),
        totalStudents: pupils.of(classId).length,
        leaves: [
          {
            student_id: pupils.at(4, classId).id,
            student_name: pupils.at(4, classId).name,
            attendance_date: chinaDate(now()),
            attendance_unit: 'day',
            session_type: 'full_day',
            remarks: '发烧',
          },
        ],
        absences: [],
      },
    }),
  })
}
