import { type BroadcastSender, broadcastMetadata, resolveBroadcastSender } from '../../connection/shared/broadcast-sender'
import { recordDate } from '../../desktop/shared/china-time'
import { type Fields, fields, first, firstPresent, firstText, isTrue, list } from '../../desktop/shared/read'
import { type RowTimes, readTimes } from './row-times'

/** A message of the school or a teacher to the class, as the school keeps it. Each page decides by itself which notices it shows. */
export interface Notice extends RowTimes {
  id: string
  title: string
  content: string
  /** `notice`, `image`; empty where the school does not say, and then it is a text. */
  kind: string
  isDelivered: boolean
  sender: BroadcastSender
  /** `school`, `class`; empty in one that has only just come. */
  target: string
  targetId: string
  classId: string
  /** The China date on which it was written. */
  day: string
  /** The class is to say that it has read it. */
  asksForFeedback: boolean
  isAnswered: boolean
  /** The school's own row. */
  record: Fields
}

export const readNotices = (rows: unknown): Notice[] => list(rows).map(readNotice)

export function readNotice(row: unknown): Notice {
  const metadata = broadcastMetadata(row)
  const kinds = ['message_type', 'messageType']
  const times = readTimes(row)
  return {
    id: messageId(row),
    title: firstText(row, 'title'),
    content: firstText(row, 'content'),
    kind: firstText(row, ...kinds) || firstText(metadata, ...kinds),
    isDelivered: ['deliveryStatus', 'delivery_status'].every((name) => ['', 'sent', 'partial'].includes(firstText(row, name))),
    sender: resolveBroadcastSender(row),
    target: firstText(row, 'targetType', 'target_type'),
    targetId: firstText(row, 'targetId', 'target_id'),
    classId: firstText(row, 'classId', 'class_id'),
    ...times,
    day: recordDate(times.createdAt),
    asksForFeedback: asksForFeedback(row, metadata),
    isAnswered:
      isTrue(firstPresent(row, 'isConfirmed', 'is_confirmed')) ||
      first(row, 'confirmedAt', 'confirmed_at', 'ackAt', 'ack_at') !== undefined ||
      ['confirmed', 'ack'].includes(firstText(row, 'feedbackStatus', 'feedback_status', 'confirmationStatus')),
    record: fields(row),
  }
}

export const messageId = (row: unknown) => firstText(row, 'message_id', 'messageId', 'id')

/** Whether the class is to answer. The first field that says anything about it counts, even if it says no. */
function asksForFeedback(row: unknown, metadata: Fields): boolean {
  const spellings = [
    ['needs_confirmation', 'needsConfirmation'],
    ['feedbackRequired', 'feedback_required'],
    ['requiresAck', 'requires_ack'],
  ]
  const said = spellings.flatMap((names) => [firstPresent(row, ...names), firstPresent(metadata, ...names)])
  return isTrue(said.find((value) => value !== undefined))
}
