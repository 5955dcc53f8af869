// What the browser does by itself with a press, and what of it counts.

import { placeOf } from './press-meaning'
import { begin, counts, follow, followScrolling, look, type Press, windowRestsAt } from './resting-places'

/** The last press that has begun, of the mouse, a pen or a finger. */
let begun: Press | undefined

export function followClicks(): void {
  const early = { capture: true, passive: true }
  window.addEventListener(
    'pointerdown',
    (event) => {
      begun = begin(event, event.timeStamp)
      // A menu that closes by a press beside it would take this for one.
      if (begun.isTaken) event.stopImmediatePropagation()
    },
    early,
  )
  window.addEventListener(
    'pointerup',
    (event) => {
      follow(placeOf(event), event.timeStamp)
      // A slow PC may not have drawn since the finger went down. At the click a box to tick has changed by this press itself.
      look()
    },
    early,
  )
  window.addEventListener('pointercancel', followScrolling, early)
  window.addEventListener('wheel', followScrolling, early)
  // Without this, a list would open, and a field would take the keys.
  window.addEventListener('mousedown', (event) => event.isTrusted && begun?.isTaken && swallow(event), { capture: true })
  window.addEventListener(
    'click',
    (event) => {
      const now = begun
      // Keys have no place; and a label's press reaches its field as one more event.
      if (!now || !event.isTrusted || !event.detail) return
      begun = undefined
      if (!counts(now, placeOf(event))) swallow(event)
    },
    { capture: true },
  )
  window.addEventListener('keydown', (event) => windowRestsAt(event.timeStamp) && swallow(event), { capture: true })
}

function swallow(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}
