import { broadcastMetadata } from '../../broadcast/shared/broadcast-sender'
import { chinaDate, recordDate } from '../../desktop/shared/china-time'
import { first, firstPresent, firstText, isTrue } from '../../desktop/shared/read'
import { todoId } from '../../widgets/shared/class-todo'
import { hasExpired } from './notices'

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
  const isOwn = (row: unknown, ...names: string[]) => ['', classId].includes(firstText(row, ...names))
  const isAlive = (row: unknown) =>
    isOwn(row, 'classId', 'class_id') &&
    !hasExpired(first(row, 'displayUntil', 'display_until', 'expiresAt', 'expires_at', 'expire_at', 'end_at'), now)

  const asked = broadcasts.filter(
    (row) =>
      isAlive(row) &&
      asksForFeedback(row) &&
      isDeliveredText(row) &&
      !isAnswered(row) &&
      !confirmed.has(messageId(row)) &&
      recordDate(first(row, 'createdAt', 'created_at')) === chinaDate(now),
  )
  // One that has only just come may not say that it is for the class.
  const target = (row: unknown) => firstText(row, 'targetType', 'target_type') || 'class'
  return {
    todos: ids(todos.filter((row) => isAlive(row) && isOpenTodo(row)).map(todoId)),
    school: ids(asked.filter((row) => target(row) === 'school').map(messageId)),
    class: ids(asked.filter((row) => target(row) === 'class' && isOwn(row, 'targetId', 'target_id')).map(messageId)),
  }
}

const ids = (given: readonly string[]) => [...new Set(given.filter(Boolean))]
export const messageId = (row: unknown) => firstText(row, 'message_id', 'messageId', 'id')

const isOpenTodo = (row: unknown) =>
  ['', 'active', 'pending'].includes(firstText(row, 'status')) &&
  isTrue(first(row, 'feedbackRequired', 'feedback_required')) &&
  firstText(row, 'feedbackStatus', 'feedback_status') !== 'confirmed'

/** The first word on it counts, a no too. */
function asksForFeedback(row: unknown): boolean {
  const spellings = [
    ['needs_confirmation', 'needsConfirmation'],
    ['feedbackRequired', 'feedback_required'],
    ['requiresAck', 'requires_ack'],
  ]
  const metadata = broadcastMetadata(row)
  const said = spellings.flatMap((names) => [firstPresent(row, ...names), firstPresent(metadata, ...names)])
  return isTrue(said.find((value) => value !== undefined))
}

const isDeliveredText = (row: unknown) =>
  ['', 'text'].includes(firstText(row, 'messageType')) &&
  ['', 'text', 'notice', 'notification'].includes(firstText(row, 'message_type')) &&
  ['deliveryStatus', 'delivery_status'].every((name) => ['', 'sent', 'partial'].includes(firstText(row, name)))

const isAnswered = (row: unknown) =>
  isTrue(firstPresent(row, 'isConfirmed', 'is_confirmed')) ||
  first(row, 'confirmedAt', 'confirmed_at', 'ackAt', 'ack_at') !== undefined ||
  ['confirmed', 'ack'].includes(firstText(row, 'feedbackStatus', 'feedback_status', 'confirmationStatus'))
