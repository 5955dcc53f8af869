/** Smaller than this it would not be read from the last row: the text moves instead. */
const SMALLEST = 0.6

/** Sets `--fit` to the largest size at which all that stands in a place is seen as it is now. */
export function fitNow(place: HTMLElement): void {
  for (let size = 1; size >= SMALLEST; size -= 0.05) {
    place.style.setProperty('--fit', `${size}`)
    if (place.scrollHeight <= place.clientHeight) return
  }
}

/** Draws a text that is too long for its place smaller, so that the class sees all of it at once. */
export function fitText(place: HTMLElement) {
  const fit = () => fitNow(place)
  const sizes = new ResizeObserver(fit)
  sizes.observe(place)
  for (const text of place.children) sizes.observe(text)
}
