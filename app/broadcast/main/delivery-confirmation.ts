import type { BrowserWindow } from 'electron'
import type { Connection } from '../../connection/main/connection'
import type { Announcer } from '../../desktop/main/pushes'
import { failure } from '../../desktop/shared/outcome'
import { first, text } from '../../desktop/shared/read'
import { type AnsweredMessage, broadcastMessageId } from '../shared/broadcast-message'
import type { BroadcastFeedback } from '../shared/channels'
import type { BroadcastWindows } from './broadcast-windows'
import type { BroadcastDisplayQueue } from './desktop-broadcast-queue'
import type { FeedbackWindow } from './feedback-window'

const NOT_DELIVERED = '确认没有送达，请再试一次'

export interface DeliveryConfirmationNeeds {
  connection: Pick<Connection, 'request' | 'readAuthData' | 'classId'>
  announcer: Pick<Announcer, 'pushToWindow'>
  windows: Pick<BroadcastWindows, 'live' | 'close'>
  queue: Pick<BroadcastDisplayQueue<BrowserWindow>, 'withdraw'>
  offerAgain: FeedbackWindow['offerAgain']
  noteAnswered: FeedbackWindow['noteAnswered']
  /** The school has the class's answer to this message. */
  tellAnswered: (messageId: string) => void
}

/** Brings a class's answer to the school. The message leaves the screen once the school has it. */
export function createDeliveryConfirmation({
  connection,
  announcer,
  windows,
  queue,
  offerAgain,
  noteAnswered,
  tellAnswered,
}: DeliveryConfirmationNeeds) {
  const { request, readAuthData } = connection

  const windowsOf = (messageId: string) => windows.live().filter(({ message }) => broadcastMessageId(message) === messageId)

  /**
   * Shows on the message that its answer did not arrive. Where the class does not see it any more, the window with the answers
   * comes back.
   */
  function tellUndelivered(feedback: BroadcastFeedback, answered: AnsweredMessage, reason: string) {
    const open = windowsOf(text(feedback.message_id))
    for (const { window } of open) announcer.pushToWindow(window, 'confirm-message-result', failure(reason))
    if (open.every(({ window }) => window.isMinimized())) offerAgain(answered, { ...feedback, reason })
  }

  const submit = (feedback: BroadcastFeedback, classId: unknown) =>
    request({
      method: 'POST',
      path: '/message-delivery/confirm',
      credentials: [],
      timeoutMs: 8000,
      failed: NOT_DELIVERED,
      body: {
        message_id: feedback.message_id,
        class_id: classId,
        device_id: first(readAuthData(), 'deviceId', 'classId') ?? connection.classId() ?? 'unknown',
        feedback_type: feedback.feedback_type || 'received',
        feedback_text: feedback.feedback_text || 'received',
        message_title: feedback.message_title ?? '',
        message_content: feedback.message_content ?? '',
        sender_account_id: first(feedback, 'sender_account_id'),
      },
    })

  return async (feedback: BroadcastFeedback, answered: AnsweredMessage): Promise<void> => {
    const messageId = text(feedback.message_id)
    if (!messageId) return tellUndelivered(feedback, answered, '缺少消息编号，无法提交确认')
    const classId = first(feedback, 'class_id') ?? connection.classId()
    const answer = await submit(feedback, classId)
    if (!answer.success) {
      if (answer.cause !== 'left') tellUndelivered(feedback, answered, answer.cause === 'refused' ? answer.message : NOT_DELIVERED)
      return
    }
    const isOwnClass = text(classId) === text(readAuthData()?.classId)
    if (answer.body.success === true && isOwnClass) tellAnswered(messageId)
    noteAnswered(messageId)
    queue.withdraw(messageId)
    for (const one of windowsOf(messageId)) if (one.page === 'popup' || one.page === 'banner') windows.close(one)
  }
}
