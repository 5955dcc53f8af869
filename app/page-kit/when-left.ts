/** How long what somebody has chosen for a list, a form or a roll waits for its end. */
export const CHOICE_LEFT_MS = 10 * 60_000
/** How long a text or a recording waits that only its writer should read, hear or send. */
export const WORDS_LEFT_MS = 5 * 60_000
/** A code is typed to be used at once. */
export const CODE_LEFT_MS = 60_000

/** How often a page looks whether something goes on there. */
const LOOK_MS = 1000

/**
 * Calls `forget` once nobody has touched this page for `after` milliseconds. Forty children share the board: what one of them has left
 * half done is not for the next one to read or to send. `isAtWork` says that something goes on that nobody has to touch, such as
 * sending or speaking; the time begins anew when that is over. `place` is for a part that ends by itself, whatever else is touched: a
 * code with its keys, to which the next child would add its own. Returns whether it stands left now.
 */
export function whenLeft(after: number, forget: () => void, isAtWork = () => false, place: Node = document): () => boolean {
  let touchedAt = performance.now()
  let timer = 0
  /** Nothing is there to be forgotten before the next touch. */
  let isForgotten = false
  const listening = new AbortController()

  const isLeft = () => performance.now() - touchedAt >= after
  function wait() {
    clearTimeout(timer)
    timer = window.setTimeout(look, touchedAt + after - performance.now())
  }
  function look() {
    if (isForgotten) return
    if (isLeft()) {
      if (!isAtWork()) {
        isForgotten = true
        return forget()
      }
      touchedAt = performance.now()
    }
    wait()
  }
  function touch({ target }: Event) {
    // A dialog is over, and this with it.
    if (!place.isConnected) return listening.abort()
    // A PC that has slept overnight wakes up with its timers where they were: the next one's touch comes before their end.
    look()
    if (!place.contains(target as Node)) return
    touchedAt = performance.now()
    isForgotten = false
    wait()
  }
  // A press that the page makes itself, for one of several fingers, is a click alone.
  for (const kind of ['pointerdown', 'click', 'keydown', 'input']) {
    window.addEventListener(kind, touch, { capture: true, signal: listening.signal })
  }
  // What goes on ends without a touch, too.
  const working = setInterval(() => {
    if (!place.isConnected) clearInterval(working)
    else if (isAtWork()) touchedAt = performance.now()
  }, LOOK_MS)
  // The page may have come with something that was kept for it.
  wait()
  return isLeft
}
