import type { BrowserWindow, Display } from 'electron'
import type { Core } from '../../desktop/main/core'
import { createFeatureWindow } from '../../desktop/main/feature-window'
import { fromWindow } from '../../desktop/main/senders'
import type { ReinforceWindowTopmost } from '../../desktop/main/topmost'
import { bannerHeight } from '../../desktop/shared/banner-height'
import { text } from '../../desktop/shared/read'
import { type AnsweredMessage, broadcastMessageId } from '../shared/broadcast-message'
import type { UndeliveredFeedback } from '../shared/channels'

/** How long the window stays after its message when nobody has typed. */
const LEFT_MS = 60_000
/** How long the window stays in front of the lesson after it has opened, or after the last key. */
const SILENT_MS = 5 * 60_000

/** What the window is open for. */
interface Subject {
  message: AnsweredMessage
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
  isShown: (message: AnsweredMessage) => boolean
  primaryDisplay: () => Pick<Display, 'bounds' | 'workArea'>
  reinforceWindowTopmost: ReinforceWindowTopmost
}) {
  let subject: Subject | undefined
  // Answers that did not arrive. Each waits until the class has dealt with the one before.
  let undelivered: Subject[] = []
  /** What somebody has typed, by the id of the message that it answers: it is there again when somebody comes back to that message. */
  const drafts = new Map<string, string>()
  let cancelSilence = () => {}

  const feedbackWindow = createFeatureWindow(() => {
    const { bounds, workArea } = primaryDisplay()
    const window = openPage({
      page: 'feedback',
      layer: 'answer',
      uninvited: subject?.undelivered !== undefined,
      options: placement.fitBusinessWindowOptions({
        // The banner stays readable for whoever answers.
        y: workArea.y + bannerHeight(bounds),
        width: 600,
        // An answer that did not arrive is named above the others, and needs room there.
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

  const draftOf = ({ message }: Subject) => drafts.get(broadcastMessageId(message)) ?? ''

  function tellPage() {
    if (!subject) return
    announcer.pushToWindow(feedbackWindow.current(), 'init-feedback-data', { message: subject.message, draft: draftOf(subject) })
    if (subject.undelivered) announcer.pushToWindow(feedbackWindow.current(), 'feedback-undelivered', subject.undelivered)
  }

  function leaveWhenSilent() {
    cancelSilence()
    cancelSilence = clock.after(SILENT_MS, feedbackWindow.close)
  }

  /** Closes the untouched window a while after its message has gone, since it would stand in front of the lesson. */
  function leaveAfter(asked: Subject) {
    clock.after(LEFT_MS, () => {
      if (subject !== asked || asked.isTyped) return
      // A banner that takes turns with others may be back.
      if (isShown(asked.message)) leaveAfter(asked)
      else feedbackWindow.close()
    })
  }

  function turnTo(next: Subject) {
    subject = next
    cancelSilence()
    // The news that an answer did not arrive stays until somebody has seen it.
    if (!next.undelivered) leaveWhenSilent()
    const { window, created } = feedbackWindow.open()
    if (!created) tellPage()
    // A full-screen broadcast may be up, and the answer is to the banner above it.
    reinforceWindowTopmost(window, { focus: true })
  }

  function askFor(message: AnsweredMessage): Subject {
    if (feedbackWindow.current() && subject?.undelivered) undelivered.push(subject)
    // The message is being answered once more, so its lost answer matters no longer.
    undelivered = undelivered.filter((failed) => broadcastMessageId(failed.message) !== broadcastMessageId(message))
    const asked: Subject = { message }
    turnTo(asked)
    return asked
  }

  channels.hear('open-feedback-window', senders.page('banner', 'popup'), (message, { window }) => {
    const asked = askFor(message)
    window?.once('closed', () => leaveAfter(asked))
  })
  channels.hear('feedback-typed', fromWindow(feedbackWindow.current), ({ id, words }) => {
    const messageId = text(id)
    drafts.set(messageId, text(words))
    if (!subject || broadcastMessageId(subject.message) !== messageId) return
    subject.isTyped = true
    leaveWhenSilent()
  })
  channels.hear('close-feedback-window', fromWindow(feedbackWindow.current), feedbackWindow.close)

  return {
    askFor: (message: AnsweredMessage) => void askFor(message),

    /** The school has the class's answer: this window asks for it no more, unless somebody writes another one just now. */
    noteAnswered(messageId: string) {
      const isAbout = ({ message }: Subject) => broadcastMessageId(message) === messageId
      drafts.delete(messageId)
      undelivered = undelivered.filter((failed) => !isAbout(failed))
      if (subject && isAbout(subject) && !subject.isTyped) feedbackWindow.close()
    },

    /** The message that is answered in this window; undefined for any other window. */
    answeredIn: (window: BrowserWindow | null) => (window && window === feedbackWindow.current() ? subject?.message : undefined),

    /** Tells the class that its answer did not arrive, and lets it answer again. */
    offerAgain(message: AnsweredMessage, answer: UndeliveredFeedback) {
      const failed = { message, undelivered: answer }
      if (feedbackWindow.current()) undelivered.push(failed)
      else turnTo(failed)
    },

    close() {
      undelivered = []
      drafts.clear()
      feedbackWindow.close()
    },
  }
}

export type FeedbackWindow = ReturnType<typeof createFeedbackWindow>
