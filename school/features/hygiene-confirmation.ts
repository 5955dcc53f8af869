import { chinaDate } from '../../app/desktop/shared/china-time'
import { fields, list, text } from '../../app/desktop/shared/read'
import type { ClassId, Ground } from '../ground'
import { ok, refuse } from '../http'

declare module '../ground' {
  interface Features {
    hygieneConfirmation: ReturnType<typeof hygieneConfirmation>
  }
}

const SESSIONS = ['morning', 'noon', 'evening']

interface Cleaning {
  id: string
  date: string
  sessionType: string
  participationVersion: number
  students: { id: string; name: string; participation: 'done' | 'not_done'; note: string }[]
}

/** What classes confirm about their cleaning. */
export function hygieneConfirmation({ now, byClass, duty, routes, changed }: Ground) {
  const cleaningsOf = byClass((): Cleaning[] => [])
  const find = (session: string, classId?: ClassId) =>
    cleaningsOf(classId).find(({ sessionType, date }) => sessionType === session && date === chinaDate(now()))

  const participants = (students: { id: string; name: string }[], absent: readonly unknown[], note: unknown) =>
    students.map(({ id, name }) => {
      const isAbsent = absent.includes(id)
      return { id, name, participation: isAbsent ? ('not_done' as const) : ('done' as const), note: isAbsent ? text(note) : '' }
    })

  routes({
    'GET /api/v2/hygiene-confirmation/context': ({ query, classId }) => {
      const sessionType = query.get('sessionType') ?? ''
      if (!SESSIONS.includes(sessionType)) return refuse(400, '请选择早间、午间或晚间')
      return ok({
        classId,
        date: chinaDate(now()),
        sessionType,
        sessionScoped: true,
        items: duty.today(classId),
        confirmation: find(sessionType, classId),
        individualStatusSupported: true,
      })
    },
    'POST /api/v2/hygiene-confirmation/commit': ({ body, classId }) => {
      const { id, dutyDate, sessionType, confirmed, studentIds, absentStudentIds, participationNote } = fields(body)
      const known = cleaningsOf(classId).find((each) => each.id === id)
      if (known) return ok(known)
      if (confirmed !== true || !SESSIONS.includes(text(sessionType))) return refuse(400, '请确认打扫完毕')
      const names = new Map(duty.today(classId).map(({ student_id, student_name }) => [String(student_id), student_name]))
      const students = list(studentIds).map((student) => ({ id: text(student), name: names.get(text(student)) ?? text(student) }))
      const cleaning = {
        id: text(id),
        date: text(dutyDate),
        sessionType: text(sessionType),
        participationVersion: 1,
        students: participants(students, list(absentStudentIds), participationNote),
      }
      cleaningsOf(classId).unshift(cleaning)
      changed()
      return ok(cleaning)
    },
    'GET /api/v2/hygiene-confirmation/records': ({ query, classId }) => {
      const [start, end] = [query.get('startDate') ?? '', query.get('endDate') ?? '']
      return ok({ records: cleaningsOf(classId).filter(({ date }) => start <= date && date <= end) })
    },
    'PATCH /api/v2/hygiene-confirmation/participation/:id': ({ part, body, classId }) => {
      const { version, absentStudentIds, note } = fields(body)
      const cleaning = cleaningsOf(classId).find(({ id }) => id === part.id)
      if (!cleaning) return refuse(404, '没有这条值日记录')
      if (version !== cleaning.participationVersion) return refuse(409, '记录已被其他人修改，请刷新后重试')
      cleaning.students = participants(cleaning.students, list(absentStudentIds), note)
      cleaning.participationVersion += 1
      changed()
      return ok(cleaning)
    },
  })

  return {
    onDesk: (classId: number) => cleaningsOf(classId),
    /** Forgets a confirmation, which the class then has to give anew. */
    forget(id: string, classId?: ClassId) {
      const cleanings = cleaningsOf(classId)
      const at = cleanings.findIndex((each) => each.id === id)
      if (at >= 0) cleanings.splice(at, 1)
      changed()
    },
  }
}
