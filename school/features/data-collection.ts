import { chinaDateTime } from '../../app/desktop/shared/china-time'
import { type Fields, fields, firstText } from '../../app/desktop/shared/read'
import type { ClassId, Ground } from '../ground'
import { ok, refuse } from '../http'

declare module '../ground' {
  interface Features {
    dataCollection: ReturnType<typeof dataCollection>
  }
}

/** What a teacher wants to know. */
export interface CollectionForm {
  title: string
  description?: string
  deadline?: string
  fields: { id: string; label: string; type: string; required?: boolean; options?: string[] }[]
}

const TRIP: CollectionForm = {
  title: '春游报名与用餐登记',
  description: '周五去植物园，每位同学填一次。',
  deadline: '2027-03-12 17:00',
  fields: [
    { id: 'going', label: '是否参加春游', type: 'radio', required: true, options: ['参加', '不参加'] },
    { id: 'lunch', label: '午餐选哪些', type: 'checkbox', options: ['米饭', '面条', '水果', '牛奶'] },
    { id: 'height', label: '身高（厘米）', type: 'number', required: true },
    { id: 'note', label: '需要老师知道的事', type: 'text' },
  ],
}

/** Forms that classes fill in at their screens. */
export function dataCollection({ now, next, byClass, findClass, routes, changed }: Ground) {
  const create = (form: CollectionForm) => ({ ...form, id: next() })
  const tasksOf = byClass(() => [create(TRIP)])
  const answersOf = byClass(() => [] as (Fields & { submitted_at: string })[])

  routes({
    'GET /api/v2/data-collection/desktop/class/:classId/overview': ({ classId }) =>
      ok({ activeTasks: tasksOf(classId), history: answersOf(classId) }),
    'POST /api/v2/data-collection/submit': ({ body, classId }) => {
      const task = tasksOf(classId).find(({ id }) => String(id) === firstText(body, 'taskId'))
      if (!task) return refuse(404, '这项收集已经结束')
      answersOf(classId).unshift({
        task_id: task.id,
        task_title: task.title,
        task_fields: task.fields,
        student_name: firstText(body, 'studentName'),
        seat_number: firstText(body, 'seatNumber'),
        submitter_role: 'student',
        response_data: fields(fields(body).responseData),
        submitted_at: chinaDateTime(now()),
      })
      changed()
      return ok(undefined, { message: '提交成功' })
    },
  })

  return {
    onDesk: (classId: number) => ({
      tasks: tasksOf(classId),
      answers: answersOf(classId).map((answer) => ({
        taskId: answer.task_id,
        name: firstText(answer, 'student_name'),
        seat: firstText(answer, 'seat_number'),
        data: answer.response_data as Fields,
      })),
    }),
    /** Returns its id. */
    send(form: CollectionForm = TRIP, classId?: ClassId) {
      const task = create(form)
      tasksOf(classId).unshift(task)
      changed()
      return task.id
    },
    finish(id: number, classId?: ClassId) {
      const tasks = tasksOf(findClass(classId).id)
      const place = tasks.findIndex((task) => task.id === id)
      if (place < 0) throw new Error('这项收集已经结束')
      tasks.splice(place, 1)
      changed()
    },
  }
}
