import type { BrowserWindow } from 'electron'
import type { Connection } from '../../connection/main/connection'
import { failureText, notRefused, succeeded } from '../../connection/main/envelope'
import type { Outcome } from '../../desktop/shared/outcome'
import { first, firstText, text } from '../../desktop/shared/read'
import type { BroadcastFeedback } from '../shared/channels'
import type { BroadcastWindows } from './broadcast-windows'

const NOT_DELIVERED = '确认没有送达，请再试一次'

export interface DeliveryConfirmationNeeds {
  connection: Pick<Connection, 'http' | 'server' | 'authSession' | 'readAuthData' | 'classId'>
  windows: Pick<BroadcastWindows, 'open' | 'close'>
  /** The class's own notice list shows these as answered. */
  markConfirmed: (messageIds: string[]) => void
}

/** Brings a class's answer to the school. The message leaves the screen once the school has it. */
export function createDeliveryConfirmation({ connection, windows, markConfirmed }: DeliveryConfirmationNeeds) {
  const { http, server, authSession, readAuthData } = connection

  /** The banner or the popup that was answered, in its own page or in the feedback window. */
  const answeredWindow = (messageId: string, askingWindow: BrowserWindow | null) =>
    windows
      .open()
      .filter(({ page }) => page === 'popup' || page === 'banner')
      .find((one) => one.window === askingWindow || one.messageId === messageId)

  return async (feedback: BroadcastFeedback, askingWindow: BrowserWindow | null): Promise<Outcome> => {
    const messageId = first(feedback, 'message_id')
    if (messageId === undefined) return { success: false, message: '缺少消息编号，无法提交确认' }
    const scope = authSession.capture()
    const answered = answeredWindow(text(messageId), askingWindow)
    const classId = first(feedback, 'class_id') ?? connection.classId()
    const deviceId = first(readAuthData(), 'deviceId', 'classId') ?? connection.classId() ?? 'unknown'
    try {
      const reply = await http({
        method: 'POST',
        url: `${server.getServerOrigin()}/api/v2/message-delivery/confirm`,
        timeoutMs: 8000,
        body: {
          message_id: messageId,
          class_id: classId,
          device_id: deviceId,
          feedback_type: feedback.feedback_type || 'received',
          feedback_text: feedback.feedback_text || 'received',
          message_title: feedback.message_title ?? '',
          message_content: feedback.message_content ?? '',
          sender_account_id: first(feedback, 'sender_account_id'),
        },
      })
      if (!notRefused(reply)) return { success: false, message: failureText(reply, NOT_DELIVERED) }
      if (authSession.isCurrent(scope)) {
        const isOwnClass = text(classId) === firstText(readAuthData(), 'classId', 'class_id')
        if (succeeded(reply) && isOwnClass) markConfirmed([text(messageId)])
        if (answered) windows.close(answered)
      }
      return { success: true, message: firstText(reply.body, 'message') }
    } catch (error) {
      console.warn('[broadcast] confirmation failed:', error)
      return { success: false, message: failureText(error, NOT_DELIVERED) }
    }
  }
}
