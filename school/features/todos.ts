import { fields, firstText, text } from '../../app/desktop/shared/read'
import type { ClassId, Ground } from '../ground'
import { ok, refuse } from '../http'
import { HEAD_TEACHER } from '../sample'

declare module '../ground' {
  interface Features {
    todos: ReturnType<typeof todos>
  }
}

/** What a teacher writes. Anything beyond these fields travels too. */
export interface Todo {
  title: string
  content?: string
  status?: 'active' | 'completed' | 'inactive' | 'deleted'
  /** ISO 8601; without it the class sees it until somebody takes it away. */
  displayUntil?: string
  feedbackRequired?: boolean
  enableTTS?: boolean
  [detail: string]: unknown
}

const TODOS = [
  ['交春游回执', '请组长收齐本组回执，放学前交到讲台。'],
  ['更换图书角图书', '每人带一本课外书，读完的带回家。'],
] as const

/** What the class has to do. */
export function todos({ now, byClass, routes, push, keep }: Ground) {
  let latest = 0
  const create = (todo: Todo) => {
    const at = new Date(now()).toISOString()
    return {
      status: 'active',
      content: '',
      creatorName: HEAD_TEACHER.name,
      createdAt: at,
      ...todo,
      id: ++latest,
      updatedAt: at,
      feedbackStatus: '',
    }
  }
  const todosOf = byClass(() => TODOS.map(([title, content]) => create({ title, content })))
  const answers: { at: number; id: number; classId: number; feedbackText: string; deviceId: string }[] = []

  function find(id: number, classId?: ClassId) {
    const todo = todosOf(classId).find((other) => other.id === id)
    if (!todo) throw new Error('没有这项待办')
    return todo
  }

  const tell = (item: object, action: string, classId?: ClassId) => push({ type: 'class.todo.updated', action, item }, classId)

  function change(id: number, changes: Partial<Todo>, classId?: ClassId) {
    const todo = Object.assign(find(id, classId), changes, { updatedAt: new Date(now()).toISOString() })
    tell(todo, 'updated', classId)
  }

  routes({
    'GET /api/v2/class-todos/class/:classId': ({ classId }) => ok({ items: todosOf(classId) }),
    'POST /api/v2/class-todos/:id/feedback': ({ classId, part, body }) => {
      const item = todosOf(classId).find(({ id }) => String(id) === part.id)
      if (!item) return refuse(404, '待办已删除')
      keep(answers, { id: item.id, classId, feedbackText: firstText(body, 'feedbackText'), deviceId: text(fields(body).deviceId) })
      Object.assign(item, { feedbackStatus: 'confirmed', feedbackAt: new Date(now()).toISOString() })
      return ok({ item })
    },
  })

  return {
    onDesk: todosOf as (classId: number) => ReturnType<typeof create>[],
    /** What the class acknowledged. */
    answers,
    /** Returns its id. */
    add(todo: Todo, classId?: ClassId) {
      const item = create(todo)
      todosOf(classId).unshift(item)
      tell(item, 'created', classId)
      return item.id
    },
    change,
    finish: (id: number, classId?: ClassId) => change(id, { status: 'completed' }, classId),
    remove(id: number, classId?: ClassId) {
      const item = { ...find(id, classId), status: 'deleted' }
      const all = todosOf(classId)
      all.splice(all.indexOf(find(id, classId)), 1)
      tell(item, 'deleted', classId)
    },
  }
}
