import type { BrowserWindow } from 'electron'
import type { Connection } from '../../connection/main/connection'
import { failureText, notRefused, succeeded } from '../../connection/main/envelope'
import type { Announcer } from '../../desktop/main/pushes'
import type { Outcome } from '../../desktop/shared/outcome'
import { first, firstText, text } from '../../desktop/shared/read'
import type { BroadcastFeedback } from '../shared/channels'
import type { BroadcastWindows } from './broadcast-windows'

const NOT_DELIVERED = '确认没有送达，请再试一次'

export interface DeliveryConfirmationNeeds {
  connection: Pick<Connection, 'http' | 'server' | 'authSession' | 'readAuthData' | 'classId'>
  announcer: Pick<Announcer, 'pushToWindow'>
  windows: Pick<BroadcastWindows, 'open' | 'close'>
  /** The class's own notice list shows these as answered. */
  markConfirmed: (messageIds: string[]) => void
}

/** Brings a class's answer to the school. The message leaves the screen once the school has it. */
export function createDeliveryConfirmation({ connection, announcer, windows, markConfirmed }: DeliveryConfirmationNeeds) {
  const { http, server, authSession, readAuthData } = connection

  /** The banner or the popup that was answered, in its own page or in the feedback window. */
  const answeredWindow = (messageId: string, askingWindow: BrowserWindow | null) =>
    windows
      .open()
      .filter(({ page }) => page === 'popup' || page === 'banner')
      .find((one) => one.window === askingWindow || one.messageId === messageId)

  async function submit(feedback: BroadcastFeedback, classId: unknown) {
    const reply = await http({
      method: 'POST',
      url: `${server.getServerOrigin()}/api/v2/message-delivery/confirm`,
      timeoutMs: 8000,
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
    if (!notRefused(reply)) throw new Error(failureText(reply, NOT_DELIVERED))
    return reply
  }

  return async (feedback: BroadcastFeedback, askingWindow: BrowserWindow | null): Promise<Outcome> => {
    const messageId = text(feedback.message_id)
    if (!messageId) return { success: false, message: '缺少消息编号，无法提交确认' }
    const scope = authSession.capture()
    const classId = first(feedback, 'class_id') ?? connection.classId()
    const answered = answeredWindow(messageId, askingWindow)
    try {
      const reply = await submit(feedback, classId)
      if (authSession.isCurrent(scope)) {
        const isOwnClass = text(classId) === firstText(readAuthData(), 'classId', 'class_id')
        if (succeeded(reply) && isOwnClass) markConfirmed([messageId])
        if (answered) windows.close(answered)
      }
      return { success: true, message: firstText(reply.body, 'message') }
    } catch (error) {
      console.warn('[broadcast] confirmation failed:', error)
      const outcome: Outcome = { success: false, message: failureText(error, NOT_DELIVERED) }
      // The feedback window has closed by now; the message it was about is still there to say so.
      if (answered && answered.window !== askingWindow) announcer.pushToWindow(answered.window, 'confirm-message-result', outcome)
      return outcome
    }
  }
}
