import type { BrowserWindow, Display } from 'electron'
import type { Core } from '../../desktop/main/core'
import { createFeatureWindow } from '../../desktop/main/feature-window'
import { fromWindow } from '../../desktop/main/senders'
import type { ReinforceWindowTopmost } from '../../desktop/main/topmost'
import { bannerHeight } from '../shared/banner-height'
import type { BroadcastMessage } from '../shared/broadcast-message'
import type { UndeliveredFeedback } from '../shared/channels'

/** How long a message may still be answered that is gone. */
const LEFT_MS = 60_000

/** What the window is open for. */
interface Subject {
  message: BroadcastMessage
  isTyped?: boolean
  undelivered?: UndeliveredFeedback
}

/** The window in which a class chooses its answer. Opened for another message, it turns to that one. */
export function createFeedbackWindow({
  clock,
  isShown,
  primaryDisplay,
  openPage,
  placement,
  announcer,
  channels,
  senders,
  reinforceWindowTopmost,
}: Pick<Core, 'clock' | 'openPage' | 'placement' | 'announcer' | 'channels' | 'senders'> & {
  isShown: (message: BroadcastMessage) => boolean
  primaryDisplay: () => Pick<Display, 'bounds' | 'workArea'>
  reinforceWindowTopmost: ReinforceWindowTopmost
}) {
  let subject: Subject | undefined
  // Each waits until the class has dealt with the one before.
  let undelivered: Subject[] = []

  const feedbackWindow = createFeatureWindow(() => {
    const { bounds, workArea } = primaryDisplay()
    const window = openPage({
      page: 'feedback',
      layer: 'message',
      uninvited: subject?.undelivered !== undefined,
      options: placement.fitBusinessWindowOptions({
        // Whoever answers still reads the banner.
        y: workArea.y + bannerHeight(bounds),
        width: 600,
        // What did not arrive is told above the answers.
        height: subject?.undelivered ? 700 : 600,
        frame: false,
        transparent: true,
        alwaysOnTop: true,
      }),
      onLoaded: tellPage,
    })
    placement.keepOnScreen(window)
    window.once('closed', () => {
      const next = undelivered.shift()
      if (next) turnTo(next)
    })
    return window
  })

  function tellPage() {
    if (!subject) return
    announcer.pushToWindow(feedbackWindow.current(), 'init-feedback-data', subject.message)
    if (subject.undelivered) announcer.pushToWindow(feedbackWindow.current(), 'feedback-undelivered', subject.undelivered)
  }

  /** Nobody answers any more, and it would stand before the lesson: it goes a while after its message. */
  function leaveAfter(asked: Subject) {
    clock.after(LEFT_MS, () => {
      if (subject !== asked || asked.isTyped) return
      // A banner may have taken turns with others.
      if (isShown(asked.message)) leaveAfter(asked)
      else feedbackWindow.close()
    })
  }

  function turnTo(next: Subject) {
    subject = next
    const { window, created } = feedbackWindow.open()
    if (!created) tellPage()
    // A full-screen broadcast may be up, and the answer is to the banner above it.
    reinforceWindowTopmost(window, { focus: true })
  }

  channels.hear('open-feedback-window', senders.page('banner', 'popup'), (message, { window }) => {
    if (feedbackWindow.current() && subject?.undelivered) undelivered.push(subject)
    const asked: Subject = { message }
    turnTo(asked)
    window?.once('closed', () => leaveAfter(asked))
  })
  channels.hear('feedback-typed', fromWindow(feedbackWindow.current), () => {
    if (subject) subject.isTyped = true
  })
  channels.hear('close-feedback-window', fromWindow(feedbackWindow.current), feedbackWindow.close)

  return {
    /** The message that is answered in a window, if it is this one. */
    answeredIn: (window: BrowserWindow | null) => (window && window === feedbackWindow.current() ? subject?.message : undefined),

    /** Tells the class that its answer did not arrive, and lets it answer again. */
    offerAgain(message: BroadcastMessage, answer: UndeliveredFeedback) {
      const failed = { message, undelivered: answer }
      if (feedbackWindow.current()) undelivered.push(failed)
      else turnTo(failed)
    },

    close() {
      undelivered = []
      feedbackWindow.close()
    },
  }
}

export type FeedbackWindow = ReturnType<typeof createFeedbackWindow>
