import type { Core } from '../../desktop/main/core'
import { createFeatureWindow } from '../../desktop/main/feature-window'
import { fromWindow } from '../../desktop/main/senders'
import type { ReinforceWindowTopmost } from '../../desktop/main/topmost'
import type { BroadcastMessage } from '../shared/broadcast-message'

/** The window in which a class chooses its answer. Opened for another message, it turns to that one. */
export function createFeedbackWindow({
  openPage,
  placement,
  announcer,
  channels,
  senders,
  reinforceWindowTopmost,
}: Pick<Core, 'openPage' | 'placement' | 'announcer' | 'channels' | 'senders'> & { reinforceWindowTopmost: ReinforceWindowTopmost }) {
  let answered: BroadcastMessage | undefined

  const tellPage = () => {
    if (answered) announcer.pushToWindow(feedbackWindow.current(), 'init-feedback-data', answered)
  }
  const feedbackWindow = createFeatureWindow(() =>
    openPage({
      page: 'feedback',
      options: placement.fitBusinessWindowOptions({ width: 600, height: 700, frame: false, transparent: true, alwaysOnTop: true }),
      onLoaded: tellPage,
    }),
  )

  channels.hear('open-feedback-window', senders.page('banner', 'popup'), (message) => {
    answered = message
    const { window, created } = feedbackWindow.open()
    if (!created) tellPage()
    // A full-screen broadcast may be up, and the answer is to the banner above it.
    reinforceWindowTopmost(window, { focus: true })
  })
  channels.hear('close-feedback-window', fromWindow(feedbackWindow.current), feedbackWindow.close)

  return { close: feedbackWindow.close }
}
