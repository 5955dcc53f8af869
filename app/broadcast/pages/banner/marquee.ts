/** A second: faster, nobody could read. */
const MOST_CHARACTERS = 10

/** As small as a text is on two lines. */
const SMALLEST_FIT = 4 / 6

/** How long a text takes to pass, for its width in characters: a minute at most, unless it would fly by. */
export const passMilliseconds = (characters: number) => Math.max(15, Math.min(60, characters * 1.5), characters / MOST_CHARACTERS) * 1000

/**
 * Shows a text standing still: on one line, which may be a little smaller, or on two. Only what is longer passes by from
 * right to left, as far on as it was after `elapsed` milliseconds.
 */
export function showStillOrPassing(place: HTMLElement, elapsed: number) {
  const text = place.firstElementChild as HTMLElement
  let passing: Animation | undefined

  function fit() {
    const time = passing?.currentTime ?? elapsed
    passing?.cancel()
    passing = undefined
    place.classList.remove('passing', 'on-two-lines')
    place.style.removeProperty('--fit')
    const room = place.clientWidth
    const width = text.offsetWidth
    if (width <= room) return
    const fit = (room - 1) / width
    if (fit >= SMALLEST_FIT) return place.style.setProperty('--fit', `${fit}`)
    place.classList.add('on-two-lines')
    if (text.offsetHeight < 2.5 * Number.parseFloat(getComputedStyle(text).lineHeight)) return
    place.classList.replace('on-two-lines', 'passing')
    const duration = passMilliseconds(width / Number.parseFloat(getComputedStyle(text).fontSize))
    // Not by style sheet: a system without animations would never show the end of the text.
    passing = text.animate(
      { transform: [`translateX(${room}px)`, `translateX(${-width}px)`] },
      { duration, iterations: Number.POSITIVE_INFINITY },
    )
    passing.currentTime = Number(time) % duration
  }

  const sizes = new ResizeObserver(fit)
  sizes.observe(place)
  sizes.observe(text)
}
