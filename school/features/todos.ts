import type { ClassId, Ground } from '../ground'
import { ok } from '../http'

declare module '../ground' {
  interface Features {
    todos: ReturnType<typeof todos>
  }
}

export interface Todo {
  id: number
  title: string
  content: string
  status: string
}

const TODOS = [
  ['交春游回执', '请组长收齐本组回执，放学前交到讲台。'],
  ['更换图书角图书', '每人带一本课外书，读完的带回家。'],
] as const

/** What the class has to do. */
export function todos({ byClass, routes, push }: Ground) {
  const todosOf = byClass(() => TODOS.map(([title, content], index): Todo => ({ id: index + 1, title, content, status: 'active' })))

  routes({ 'GET /api/v2/class-todos/class/:classId': ({ classId }) => ok({ items: todosOf(classId) }) })

  return {
    change(todo: Partial<Todo> & { title: string }, classId?: ClassId) {
      const all = todosOf(classId)
      const item = { id: all.length + 1, content: '', status: 'active', ...todo }
      all.splice(0, all.length, item, ...all.filter(({ id }) => id !== item.id))
      push({ type: 'class.todo.updated', classId: String(classId), action: 'updated', item }, classId)
    },
  }
}
