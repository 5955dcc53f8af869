import { isOver, readTodos } from '../../class-data/shared/todos'
import type { LessonDay } from './lessons'

export type TodoEntry = { title: string; note: string }

/** The longest text of a to-do: nobody reads more from a seat, and a page that holds a whole book is slow. */
const LONGEST = 300

/** What is still to do, as the school ordered it. */
export const normalizeTodoItems = (rows: unknown, now: number): TodoEntry[] =>
  readTodos(rows)
    .filter((todo) => !isOver(todo, now))
    .map(({ title, content }) => entry(title, content))

/** What the class reads there while it has nothing to do. `ready`: its timetable is known. */
export function lessonHint({ lessons, current, next }: LessonDay, ready: boolean): TodoEntry {
  if (current) return entry('上课中', `当前：${current}，请保持课堂纪律。`)
  if (next) return entry('上课提醒', `下一节：${next}，请提前做好准备。`)
  if (lessons.length && lessons.every(({ start }) => !start)) return entry('课程提示', '学校尚未设置作息时间，请按老师的安排上课。')
  return entry('课程提示', ready ? '今天后续暂无课程安排。' : '课程数据同步中，请稍候。')
}

const entry = (title: string, note: string): TodoEntry => ({ title: title.slice(0, LONGEST) || '待办事项', note: note.slice(0, LONGEST) })
