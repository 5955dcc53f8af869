/** In pixels of a screen of 1920: what the last row can read, and what still looks like a question. */
const SMALLEST = 28
const LARGEST = 64

/** Draws a question as large as its place allows. What is too long for the smallest type scrolls. */
export function fitQuestion(area: HTMLElement, smallest = SMALLEST): void {
  const fits = (size: number) => {
    area.style.setProperty('--question', `${size}`)
    return area.scrollHeight <= area.clientHeight && area.scrollWidth <= area.clientWidth
  }
  if (fits(LARGEST)) return
  let [size, tooLarge] = [smallest, LARGEST]
  while (tooLarge - size > 2) {
    const middle = Math.floor((size + tooLarge) / 2)
    if (fits(middle)) size = middle
    else tooLarge = middle
  }
  fits(size)
}

/** A picture that has loaded, as much larger as the screen is read from farther away. */
export function scaleWithScreen({ naturalWidth, style }: HTMLImageElement): void {
  style.width = `calc(${naturalWidth} * var(--unit))`
}
