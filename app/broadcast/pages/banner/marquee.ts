/** How long a text takes to pass, for its width in characters: no faster than it can be read, unless it is very long. */
export const passMilliseconds = (characters: number) => Math.min(60, Math.max(15, characters * 1.5)) * 1000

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
