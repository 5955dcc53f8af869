import { MOST_CHARACTERS } from '../self-scrolling'

/** How far a text may shrink to stay on one line: on two lines it would be as small. */
const SMALLEST_FIT = 4 / 6

/** Time to find the first words before they move. */
const REST_MS = 2500

/** How long a text takes to pass, for its width in characters: a minute at most, unless it would fly by. */
export const passMilliseconds = (characters: number) => Math.max(15, Math.min(60, characters * 1.5), characters / MOST_CHARACTERS) * 1000

/**
 * Shows a text standing still: on one line, which may be a little smaller, on two, or on three. Only what is longer passes
 * by from right to left, beginning with its first words in sight, as far on as it was after `elapsed` milliseconds.
 */
export function showStillOrPassing(place: HTMLElement, elapsed: number) {
  const text = place.firstElementChild as HTMLElement
  let passing: Animation | undefined

  function fit() {
    const time = passing?.currentTime ?? elapsed
    passing?.cancel()
    passing = undefined
    place.classList.remove('passing', 'on-two-lines', 'on-three-lines')
    place.style.removeProperty('--fit')
    const room = place.clientWidth
    const width = text.offsetWidth
    if (width <= room) return
    const fit = (room - 1) / width
    if (fit >= SMALLEST_FIT) return place.style.setProperty('--fit', `${fit}`)
    place.classList.add('on-two-lines')
    if (lines() <= 2) return
    place.classList.replace('on-two-lines', 'on-three-lines')
    if (lines() <= 3) return
    place.classList.replace('on-three-lines', 'passing')
    const moving = passMilliseconds(width / Number.parseFloat(getComputedStyle(text).fontSize))
    const duration = REST_MS + moving
    const begins = REST_MS / duration
    const isOut = begins + (1 - begins) * (width / (width + room))
    // The first words stand clear of the edge under which they fade.
    const clear = 3 * Number.parseFloat(getComputedStyle(document.documentElement).fontSize)
    const at = (x: number, offset: number) => ({ transform: `translateX(${x}px)`, offset })
    // Not by style sheet: a system without animations would never show the end of the text.
    passing = text.animate([at(clear, 0), at(clear, begins), at(-width, isOut), at(room, isOut), at(0, 1)], {
      duration,
      iterations: Number.POSITIVE_INFINITY,
    })
    passing.currentTime = Number(time) % duration
  }

  const lines = () => Math.round(text.offsetHeight / Number.parseFloat(getComputedStyle(text).lineHeight))

  const sizes = new ResizeObserver(fit)
  sizes.observe(place)
  sizes.observe(text)
}
