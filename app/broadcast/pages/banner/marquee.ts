/** A second: faster, nobody could read. */
const MOST_CHARACTERS = 10

/** How long a text takes to pass, for its width in characters: a minute at most, unless it would fly by. */
export const passMilliseconds = (characters: number) => Math.max(15, Math.min(60, characters * 1.5), characters / MOST_CHARACTERS) * 1000

/** Lets a text that is wider than its place pass by from right to left, as far on as it was after `elapsed` milliseconds. */
export function passByWhenTooLong(place: HTMLElement, elapsed: number) {
  const text = place.firstElementChild as HTMLElement
  let passing: Animation | undefined

  function fit() {
    const time = passing?.currentTime ?? elapsed
    passing?.cancel()
    passing = undefined
    const room = place.clientWidth
    const width = text.offsetWidth
    place.classList.toggle('passing', width > room)
    if (width <= room) return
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
