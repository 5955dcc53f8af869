import { type Fields, fields, firstText, number } from '../../app/desktop/shared/read'
import type { ClassId, Ground } from '../ground'
import { ok, refuse } from '../http'

declare module '../ground' {
  interface Features {
    violations: ReturnType<typeof violations>
  }
}

/** What pupils have done wrong, as classrooms report it. */
export function violations({ byClass, pupils, routes, changed, next }: Ground) {
  const recordsOf = byClass(() => [] as (Fields & { id: number })[])

  routes({
    'POST /api/v2/student-violations': ({ body, classId }) => {
      const pupil = pupils.of(classId).find(({ id }) => String(id) === firstText(body, 'student_id'))
      if (!pupil) return refuse(400, '班里没有这位同学')
      if (!firstText(body, 'operator_code')) return refuse(403, '请输入操作码')
      const record = { ...fields(body), id: next() }
      recordsOf(classId).unshift(record)
      changed()
      return ok({ id: record.id }, { message: '违纪记录已保存' })
    },
  })

  return {
    onDesk: (classId: number) =>
      recordsOf(classId).map((record) => ({
        id: record.id,
        name: firstText(record, 'student_name'),
        type: firstText(record, 'violation_type'),
        severity: firstText(record, 'severity'),
        date: firstText(record, 'violation_date'),
        points: number(record.points_deducted),
        operatorCode: firstText(record, 'operator_code'),
      })),
    /** Removes a record that was no violation. */
    withdraw(id: number, classId?: ClassId) {
      const records = recordsOf(classId)
      const place = records.findIndex((record) => record.id === id)
      if (place < 0) throw new Error('没有这条记录')
      records.splice(place, 1)
      changed()
    },
  }
}
