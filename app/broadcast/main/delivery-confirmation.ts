import type { BrowserWindow } from 'electron'
import type { Connection } from '../../connection/main/connection'
import type { Announcer } from '../../desktop/main/pushes'
import type { Outcome } from '../../desktop/shared/outcome'
import { first, text } from '../../desktop/shared/read'
import type { BroadcastFeedback } from '../shared/channels'
import type { BroadcastWindows } from './broadcast-windows'
import type { BroadcastDisplayQueue } from './desktop-broadcast-queue'

const NOT_DELIVERED = '确认没有送达，请再试一次'

export interface DeliveryConfirmationNeeds {
  connection: Pick<Connection, 'request' | 'readAuthData' | 'classId'>
  announcer: Pick<Announcer, 'pushToWindow'>
  windows: Pick<BroadcastWindows, 'live' | 'close'>
  queue: Pick<BroadcastDisplayQueue<BrowserWindow>, 'withdraw'>
  /** The class's own notice list shows these as answered. */
  markConfirmed: (messageIds: string[]) => void
}

/** Brings a class's answer to the school. The message leaves the screen once the school has it. */
export function createDeliveryConfirmation({ connection, announcer, windows, queue, markConfirmed }: DeliveryConfirmationNeeds) {
  const { request, readAuthData } = connection

  const answeredWindow = (messageId: string) =>
    windows.live().find((one) => (one.page === 'popup' || one.page === 'banner') && one.messageId === messageId)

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

  return async (feedback: BroadcastFeedback): Promise<Outcome> => {
    const messageId = text(feedback.message_id)
    if (!messageId) return { success: false, message: '缺少消息编号，无法提交确认' }
    const classId = first(feedback, 'class_id') ?? connection.classId()
    const answer = await submit(feedback, classId)
    if (!answer.success) {
      const outcome: Outcome = { success: false, message: answer.cause === 'refused' ? answer.message : NOT_DELIVERED }
      // The feedback window has closed by now; the message it was about is still there to say so.
      announcer.pushToWindow(answeredWindow(messageId)?.window, 'confirm-message-result', outcome)
      return outcome
    }
    const isOwnClass = text(classId) === text(readAuthData()?.classId)
    if (answer.body.success === true && isOwnClass) markConfirmed([messageId])
    queue.withdraw(messageId)
    const answered = answeredWindow(messageId)
    if (answered) windows.close(answered)
    return { success: true, message: answer.message }
  }
}
