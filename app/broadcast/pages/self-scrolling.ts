/** Where a text stands that scrolls down and up again by itself. */
export type ScrollState = { offset: number; direction: 1 | -1; pauseUntil: number }

const SPEED = 0.045 // pixels a millisecond
const PAUSE_AT_TOP = 1600
const PAUSE_AT_BOTTOM = 2200
/** How many pixels a text may be too long without scrolling: so few hide no words. */
const SLACK = 12

export const scrollsByItself = (longest: number) => longest > SLACK

export const scrollFromTop = (now: number): ScrollState => ({ offset: 0, direction: 1, pauseUntil: now + PAUSE_AT_TOP })

/** The next state, `elapsed` milliseconds after the last one; `longest` is the offset at which the end is seen. */
export function scrollOn(state: ScrollState, { now, elapsed, longest }: { now: number; elapsed: number; longest: number }): ScrollState {
  if (now < state.pauseUntil) return state
  const offset = state.offset + elapsed * SPEED * state.direction
  if (state.direction === 1 && offset >= longest) return { offset: longest, direction: -1, pauseUntil: now + PAUSE_AT_BOTTOM }
  if (state.direction === -1 && offset <= 0) return scrollFromTop(now)
  return { ...state, offset }
}

/** Lets everyone read a text that is longer than its place. Follows changes of both. */
export function scrollByItself(element: HTMLElement) {
  let state: ScrollState | null = null
  let last = 0
  const longest = () => element.scrollHeight - element.clientHeight

  function frame(now: number) {
    if (!state) return
    if (!scrollsByItself(longest())) {
      state = null
      element.classList.remove('moving')
      element.scrollTop = 0
      return
    }
    // Moved by hand, the text scrolls on from there.
    if (Math.abs(element.scrollTop - state.offset) > 2) {
      state = { ...state, offset: element.scrollTop, pauseUntil: now + PAUSE_AT_BOTTOM }
    }
    state = scrollOn(state, { now, elapsed: now - last, longest: longest() })
    last = now
    element.scrollTop = state.offset
    requestAnimationFrame(frame)
  }

  const sizes = new ResizeObserver(() => {
    if (state || !scrollsByItself(longest())) return
    last = performance.now()
    state = scrollFromTop(last)
    element.classList.add('moving')
    requestAnimationFrame(frame)
  })
  sizes.observe(element)
  for (const child of element.children) sizes.observe(child)
}
