import { type Fields, fields, first, firstText, isFields, isTrue, list, text } from '../../desktop/shared/read'
import { type RowTimes, readTimes } from './row-times'

/** Something that a teacher wants the class to do. Each page decides by itself which to-dos it shows. */
export interface Todo extends RowTimes {
  /** Empty for one that the school gave no id. */
  id: string
  title: string
  content: string
  /** In small letters; `active` where the school says nothing. */
  status: string
  /** Empty where the school does not say whose it is. */
  classId: string
  feedbackRequired: boolean
  feedbackDone: boolean
  /** The school's own row, with whatever else a feature needs of it. */
  record: Fields
}

const OVER = ['completed', 'cancelled', 'closed', 'inactive', 'deleted']

/** Whether a to-do asks nothing of the class any more. One whose end cannot be read stays until a teacher takes it away. */
export const isOver = ({ status, endsAt = Number.NaN }: Pick<Todo, 'status' | 'endsAt'>, now: number): boolean =>
  OVER.includes(status) || endsAt <= now

/** Whether the school's news of a to-do takes it away at once, for everybody. */
export const isWithdrawn = (action: unknown, row: unknown): boolean =>
  text(action).toLowerCase() === 'deleted' || ['deleted', 'inactive'].includes(readTodo(row).status)

/** The school's to-dos, as it has ordered them; some are written as a title and a text alone. */
export const readTodos = (rows: unknown): Todo[] =>
  list(rows)
    .map((row) => (Array.isArray(row) ? { title: row[0], content: row[1] } : row))
    .filter(isFields)
    .map(readTodo)

export function readTodo(row: unknown): Todo {
  return {
    id: firstText(row, 'id', 'todoId', 'todo_id'),
    title: firstText(row, 'title', 'todo_title', 'name'),
    content: firstText(row, 'content', 'note', 'description'),
    status: firstText(row, 'status', 'todoStatus', 'todo_status').toLowerCase() || 'active',
    ...readTimes(row),
    classId: firstText(row, 'classId', 'class_id'),
    feedbackRequired: isTrue(first(row, 'feedbackRequired', 'feedback_required')),
    feedbackDone: firstText(row, 'feedbackStatus', 'feedback_status') === 'confirmed',
    record: fields(row),
  }
}
