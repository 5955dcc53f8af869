import { listen, tell } from '../../page-kit/channels'
import type { TtsSpeakRequest, TtsSpeakResult } from '../shared/channels'

export interface Speech {
  /** Resolves once it is spoken, stopped, or nothing on this PC could speak it. */
  ended: Promise<TtsSpeakResult>
  /** Stops this speech, and nobody else's. */
  stop(): void
}

let spoken = 0

/** Speaks a text: at once, in place of what somebody wanted to hear before, or `inTurn`. */
export function speak(text: string, options: Partial<TtsSpeakRequest> = {}): Speech {
  const requestId = `${document.title}-${++spoken}`
  let isOver = false
  const ended = new Promise<TtsSpeakResult>((resolve) => {
    const leave = listen('tts-speak-complete', (result) => {
      if (result.requestId !== requestId) return
      leave()
      isOver = true
      resolve(result)
    })
  })
  tell('tts-speak', { ...options, text, requestId })
  return {
    ended,
    stop() {
      if (!isOver) tell('tts-stop', requestId)
    },
  }
}
