/** Where a text stands that scrolls down and up again by itself. */
export type ScrollState = { offset: number; direction: 1 | -1; pauseUntil: number }

/** How many characters may pass in a second: faster, nobody could read them. */
export const MOST_CHARACTERS = 10

const SPEED = 0.045 // pixels a millisecond
const PAUSE_AT_TOP = 1600
const PAUSE_AT_BOTTOM = 2200
/** How many pixels a text may be too long without scrolling: so few hide no words. */
const SLACK = 12

export const scrollsByItself = (longest: number) => longest > SLACK

export const scrollFromTop = (now: number): ScrollState => ({ offset: 0, direction: 1, pauseUntil: now + PAUSE_AT_TOP })

/** How many pixels a text moves in a millisecond. Small letters would run away at the speed of large ones. */
export const speedOf = (height: number, characters: number) => Math.min(SPEED, (height / characters) * (MOST_CHARACTERS / 1000))

interface Moment {
  now: number
  /** Since the last state. */
  elapsed: number
  speed: number
  /** The offset at which the end is seen. */
  longest: number
}

export function scrollOn(state: ScrollState, { now, elapsed, speed, longest }: Moment): ScrollState {
  if (now < state.pauseUntil) return state
  const offset = state.offset + elapsed * speed * state.direction
  if (state.direction === 1 && offset >= longest) return { offset: longest, direction: -1, pauseUntil: now + PAUSE_AT_BOTTOM }
  if (state.direction === -1 && offset <= 0) return scrollFromTop(now)
  return { ...state, offset }
}

/** Lets everyone read a text that is longer than its place. Follows changes of both. */
export function scrollByItself(element: HTMLElement) {
  let state: ScrollState | null = null
  let last = 0
  let speed = SPEED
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
    state = scrollOn(state, { now, elapsed: now - last, speed, longest: longest() })
    last = now
    element.scrollTop = state.offset
    showEnds()
    requestAnimationFrame(frame)
  }

  /** Where the text ends, nothing lies over its line. */
  function showEnds() {
    element.classList.toggle('at-top', state?.offset === 0)
    element.classList.toggle('at-end', state?.offset === longest())
  }

  const sizes = new ResizeObserver(() => {
    const height = Array.from(element.children, (child) => (child as HTMLElement).offsetHeight).reduce((sum, one) => sum + one, 0)
    speed = speedOf(height, element.textContent?.replace(/\s/g, '').length || 1)
    if (state || !scrollsByItself(longest())) return
    last = performance.now()
    state = scrollFromTop(last)
    element.classList.add('moving')
    showEnds()
    requestAnimationFrame(frame)
  })
  sizes.observe(element)
  for (const child of element.children) sizes.observe(child)
}
