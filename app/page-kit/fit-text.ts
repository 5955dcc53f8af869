/** Smaller than this it would not be read from the last row: the text moves instead. */
const SMALLEST = 0.6

/** Draws a text that is too long for its place smaller, so that the class sees all of it at once. */
export function fitText(place: HTMLElement) {
  const fit = () => {
    for (let size = 1; size >= SMALLEST; size -= 0.05) {
      place.style.setProperty('--fit', `${size}`)
      if (place.scrollHeight <= place.clientHeight) return
    }
  }
  const sizes = new ResizeObserver(fit)
  sizes.observe(place)
  for (const text of place.children) sizes.observe(text)
}
