import { type Notice, readNotices } from '../../class-data/shared/notices'
import { isOver, readTodos, type Todo } from '../../class-data/shared/todos'
import { chinaDate } from '../../desktop/shared/china-time'
import { firstText } from '../../desktop/shared/read'

export interface WaitingNeeds {
  todos: readonly unknown[]
  broadcasts: readonly unknown[]
  classId: string
  /** The broadcasts that the class has answered; the school's rows may not say so yet. */
  confirmed: ReadonlySet<string>
  now: number
}

/** The ids of all that a teacher or the school wants an answer to. */
export function waitingForAnswer({ todos, broadcasts, classId, confirmed, now }: WaitingNeeds) {
  const isOwn = (id: string) => id === '' || id === classId
  const asked = readNotices(broadcasts).filter(
    (notice) =>
      isOwn(notice.classId) &&
      (notice.endsAt === undefined || notice.endsAt > now) &&
      notice.asksForFeedback &&
      isText(notice) &&
      !notice.isAnswered &&
      !confirmed.has(notice.id) &&
      notice.day === chinaDate(now),
  )
  return {
    todos: ids(readTodos(todos).filter((todo) => isOwn(todo.classId) && !isOver(todo, now) && isUnanswered(todo))),
    school: ids(asked.filter(({ target }) => target === 'school')),
    // A notice that has only just come may not say that it is for the class.
    class: ids(asked.filter(({ target, targetId }) => ['', 'class'].includes(target) && isOwn(targetId))),
  }
}

const ids = (given: readonly { id: string }[]) => [...new Set(given.flatMap(({ id }) => id || []))]

const isUnanswered = ({ status, feedbackRequired, feedbackDone }: Todo) =>
  ['active', 'pending'].includes(status) && feedbackRequired && !feedbackDone

const isText = ({ kind, isDelivered, record }: Notice) =>
  isDelivered && ['', 'text', 'notice', 'notification'].includes(kind) && ['', 'text'].includes(firstText(record, 'messageType'))
