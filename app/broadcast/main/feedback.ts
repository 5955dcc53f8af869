import type { Connection } from '../../connection/main/connection'
import { failureText, notRefused, succeeded } from '../../connection/main/envelope'
import type { Speaker } from '../../desktop/main/channels'
import type { Core } from '../../desktop/main/core'
import { createFeatureWindow } from '../../desktop/main/feature-window'
import { fromWindow } from '../../desktop/main/senders'
import type { WindowPlacement } from '../../desktop/main/window-bounds'
import type { Outcome } from '../../desktop/shared/outcome'
import { first, firstText, text } from '../../desktop/shared/read'
import type { BroadcastMessage } from '../shared/broadcast-message'
import type { BroadcastFeedback } from '../shared/channels'
import type { BroadcastWindows } from './broadcast-windows'

export interface FeedbackNeeds {
  core: Pick<Core, 'openPage' | 'announcer' | 'channels' | 'senders'>
  connection: Pick<Connection, 'http' | 'server' | 'authSession' | 'readAuthData' | 'classId'>
  windows: Pick<BroadcastWindows, 'open' | 'close'>
  fitBusinessWindowOptions: WindowPlacement['fitBusinessWindowOptions']
  /** The class's own notice list shows these as answered. */
  markConfirmed: (messageIds: string[]) => void
}

/** What a class answers to a broadcast, from the choice of the answer to the school's receipt. */
export function createFeedback({ core, connection, windows, fitBusinessWindowOptions, markConfirmed }: FeedbackNeeds) {
  const { openPage, announcer, channels, senders } = core
  let answered: BroadcastMessage | undefined

  const tellPage = () => {
    if (answered) announcer.pushToWindow(feedbackWindow.current(), 'init-feedback-data', answered)
  }
  const feedbackWindow = createFeatureWindow(() =>
    openPage({
      page: 'feedback',
      options: fitBusinessWindowOptions({ width: 600, height: 700, frame: false, transparent: true, alwaysOnTop: true }),
      onLoaded: tellPage,
    }),
  )

  function createFeedbackWindow(message: BroadcastMessage): void {
    answered = message
    if (!feedbackWindow.open().created) tellPage()
  }

  async function confirm(feedback: BroadcastFeedback, speaker: Pick<Speaker, 'window'>): Promise<Outcome> {
    const { authSession, http, server, readAuthData } = connection
    const messageId = first(feedback, 'message_id', 'messageId')
    if (messageId === undefined) return { success: false, message: '缺少消息编号，无法提交确认' }
    const scope = authSession.capture()
    const asking = windows
      .open()
      .find(
        (one) => (one.page === 'popup' || one.page === 'banner') && (one.window === speaker.window || one.messageId === text(messageId)),
      )
    const classId = first(feedback, 'class_id', 'classId', 'targetClass') ?? connection.classId()
    const reply = await http({
      method: 'POST',
      url: `${server.getServerOrigin()}/api/v2/message-delivery/confirm`,
      timeoutMs: 8000,
      body: {
        message_id: messageId,
        class_id: classId,
        device_id: first(readAuthData(), 'deviceId', 'classId') ?? connection.classId() ?? 'unknown',
        feedback_type: feedback.feedback_type || 'received',
        feedback_text: feedback.feedback_text || 'received',
        message_title: first(feedback, 'message_title', 'messageTitle') ?? '',
        message_content: first(feedback, 'message_content', 'messageContent', 'content', 'message') ?? '',
        sender_account_id: first(feedback, 'sender_account_id', 'senderAccountId'),
      },
    })
    if (!notRefused(reply)) return { success: false, message: failureText(reply, '确认没有送达，请再试一次') }
    if (authSession.isCurrent(scope)) {
      const ofThisClass = text(classId) === firstText(readAuthData(), 'classId', 'class_id')
      if (succeeded(reply) && ofThisClass) markConfirmed([text(messageId)])
      if (asking) windows.close(asking)
    }
    return { success: true, message: firstText(reply.body, 'message') }
  }

  channels.hear('open-feedback-window', senders.page('banner', 'popup'), createFeedbackWindow)
  channels.hear('close-feedback-window', fromWindow(feedbackWindow.current), feedbackWindow.close)
  channels.hear('confirm-message', senders.page('feedback', 'fullscreen', 'banner', 'popup'), async (feedback, speaker) => {
    const outcome = await confirm(feedback, speaker).catch((error: unknown): Outcome => {
      console.warn('[broadcast] confirmation failed:', error)
      return { success: false, message: failureText(error, '确认没有送达，请再试一次') }
    })
    speaker.reply('confirm-message-result', outcome)
  })
}
