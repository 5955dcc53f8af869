/** In pixels of a screen of 1920: what the last row can read, and what still looks like a question. */
const SMALLEST = 28
const LARGEST = 80
/** The type beside which a picture has its own size. It grows and shrinks with it, as far as one can still see what it shows. */
const AS_DRAWN = 44
const [LEAST, MOST] = [0.7, 1.6]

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

/** A picture that has loaded, as much larger as the screen is read from farther away, and as the question around it is. */
export function scaleWithScreen({ naturalWidth, style }: HTMLImageElement): void {
  style.width = `calc(${naturalWidth} * var(--unit) * clamp(${LEAST}, var(--question, ${AS_DRAWN}) / ${AS_DRAWN}, ${MOST}))`
}

/** Scrolls to what has just come up in a question, once its pictures have taken their room. */
export async function bringIntoView(part: Element): Promise<void> {
  const pictures = [...(part.closest('.question-area')?.querySelectorAll('img') ?? [])]
  await Promise.all(pictures.map((picture) => picture.decode().catch(() => {})))
  part.scrollIntoView({ block: 'nearest' })
}
