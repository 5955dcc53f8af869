import { assign } from '../../desktop/shared/assign'
import { between } from '../../desktop/shared/read'
import { isStrip } from '../../page-kit/long-picture'

/** In pixels of a screen of 1920: what the last row can read, and what still looks like a question. */
const SMALLEST = 28
const LARGEST = 80
/**
 * The type beside which a picture has its own size. With larger or smaller type the picture grows or shrinks too, as long
 * as one can see what it shows.
 */
const AS_DRAWN = 44
const [LEAST, MOST] = [0.7, 1.6]

/** A formula that came as a picture was drawn for type of so many pixels, and so was the type in small drawings. */
const DRAWN_FOR_PIXELS = 18
/** How the school describes a formula, where it says so. */
export const FORMULA = '原卷公式'
/** In the height of the words around: a formula that the school calls one, and whatever else is small. */
const [LOWEST_FORMULA, HIGHEST_FORMULA, HIGHEST_SMALL] = [0.65, 12, 5]

/** The type of printed papers, in whose size texts say how large a picture is meant to be. */
const PRINTED_IN_PIXELS = 14
/** A picture that is meant to be no higher stands in a line of words, however finely it was drawn. */
const HIGHEST_IN_LINE = 4

/** What has a place of its own in a question. */
const PLACES = '.options li, .choices button'
/** At the smallest type words may break where they are too long for their line. */
const BREAKS_WORDS = 'breaks-words'
/** The next size to try is this much larger than one that has fitted, since that was a good guess. */
const STEP = 3

/** A choice that is too long to stand beside others. */
const HAS_LINE = 'has-line'

/** A choice gets a line of its own at the least if the whole question becomes so much larger. */
const WORTH_A_LINE = 1.3

/** Draws a question as large as its place allows, with its words whole. What is too long for the smallest type scrolls. */
export function fitQuestion(area: HTMLElement, smallest = SMALLEST): void {
  letLongRunsBreak(area)
  keepSigns(area)
  area.classList.remove(BREAKS_WORDS)
  const places = [...area.querySelectorAll(PLACES)]
  const giveLines = (long: readonly Element[]) => {
    for (const place of places) place.classList.toggle(HAS_LINE, long.includes(place))
  }
  giveLines([])
  const size = findSize(area, places, smallest)
  if (size === LARGEST) return
  const isSmallest = size === smallest
  if (!isSmallest) setSize(area, size * WORTH_A_LINE)
  const long = places.filter(isTooWide)
  if (long.length) {
    giveLines(long)
    const withLines = findSize(area, places, smallest)
    if (withLines > (isSmallest ? smallest : size * WORTH_A_LINE)) return
  }
  if (isSmallest) area.classList.toggle(BREAKS_WORDS, [area, ...places].some(isTooWide))
  else {
    giveLines([])
    setSize(area, size)
  }
}

const setSize = (area: HTMLElement, size: number) => area.style.setProperty('--question', `${size}`)

/**
 * The same where a question has only a part of the screen: the least size depends on the screen alone, so that the last row reads
 * it however small the pane is.
 */
export function fitToScreen(area: HTMLElement): void {
  if (!area.clientHeight) return
  area.style.fontSize = `calc(var(--question) * ${screen.width / 1920}px)`
  fitQuestion(area)
}

const isTooWide = ({ clientWidth, scrollWidth }: Element) => scrollWidth > clientWidth + 1

/** Finds the largest type that fits, and leaves the area in it. */
function findSize(area: HTMLElement, places: readonly Element[], smallest: number): number {
  /** How much of its size the type must lose: each measuring lays the whole question out anew. */
  const measure = (size: number) => {
    setSize(area, size)
    const { clientWidth, scrollWidth, clientHeight, scrollHeight } = area
    const words = places.map((place) => shareOf(place.clientWidth + 1, place.scrollWidth))
    return { width: Math.min(shareOf(clientWidth, scrollWidth), ...words), height: shareOf(clientHeight, scrollHeight) }
  }
  let [size, tooLarge, tried] = [smallest, LARGEST, LARGEST]
  for (;;) {
    const { width, height } = measure(tried)
    const fits = width >= 1 && height >= 1
    if (fits) size = tried
    else tooLarge = tried
    if (size === LARGEST) return size
    if (tooLarge - size <= 2) break
    // Half the type takes a quarter of the room.
    const guess = fits ? size + STEP : Math.floor(tried * Math.min(width, Math.sqrt(height)))
    tried = Math.min(tooLarge - 1, Math.max(size + 1, guess))
  }
  setSize(area, size)
  return size
}

const shareOf = (room: number, wanted: number) => (wanted <= room ? 1 : room / wanted)

/** Blanks to write on, addresses, and whatever is longer than any word. */
const LONG_RUN = /https?:\/\/[!-~]+|[_\u00a0]{4,}|[!-~]{40,}/g

function letLongRunsBreak(area: HTMLElement): void {
  if (area.textContent?.search(LONG_RUN) === -1) return
  const texts = document.createTreeWalker(area, NodeFilter.SHOW_TEXT)
  const found: [Text, RegExpMatchArray[]][] = []
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    const runs = text.parentElement?.matches('.long-run') ? [] : [...text.data.matchAll(LONG_RUN)]
    if (runs.length) found.push([text, runs])
  }
  for (const [text, runs] of found)
    for (const { 0: run, index = 0 } of runs.reverse()) {
      const place = assign(document.createElement('span'), { className: 'long-run' })
      const part = text.splitText(index)
      part.splitText(run.length)
      part.replaceWith(place)
      place.append(part)
    }
}

/** Signs that no line begins with. */
const SIGNS = /^[，。、；：？！）】》」』”’,.;:?!)\]]+/

/** Chromium would begin a line with the comma behind a picture. */
function keepSigns(area: HTMLElement): void {
  for (const picture of area.querySelectorAll('img')) {
    const next = picture.nextSibling
    const [signs] = (next instanceof Text && SIGNS.exec(next.data)) || []
    if (!signs || !(next instanceof Text) || picture.parentElement?.matches('.with-signs')) continue
    next.splitText(signs.length)
    const place = assign(document.createElement('span'), { className: 'with-signs' })
    picture.replaceWith(place)
    place.append(picture, next)
  }
}

/**
 * Gives a picture that has loaded its size, and so all others of its question that have: the words around twenty formulas then find
 * their size once, not twenty times. Says whether that is still to do.
 */
export function scaleWithScreen(picture: HTMLImageElement): boolean {
  if (picture.style.width) return false
  const area = picture.closest('.question-area')
  const pictures = [...(area?.querySelectorAll('img') ?? [picture])]
  area?.classList.toggle('only-photo', !area.textContent?.trim() && pictures.length === 1)
  for (const each of pictures) if (each.complete && each.naturalWidth) scale(each)
  return true
}

/**
 * Draws a picture as much larger as the screen is read from farther away, and as the question around it is. A formula is as large as
 * the words, and a small drawing no smaller than a formula. A long picture takes half the screen's width.
 */
function scale(picture: HTMLImageElement): void {
  const { naturalWidth, naturalHeight, style } = picture
  picture.classList.toggle('long', isStrip(picture))
  picture.classList.toggle('in-words', isFormula(picture))
  if (isStrip(picture)) style.width = 'min(100%, 50vw)'
  else {
    const printed = printedHeight(picture)
    const inWords = `${((printed ?? heightInWords(picture)) / naturalHeight) * naturalWidth}em`
    const asDrawing = `${naturalWidth} * var(--unit) * clamp(${LEAST}, var(--question, ${AS_DRAWN}) / ${AS_DRAWN}, ${MOST})`
    style.width = printed ? inWords : `max(${asDrawing}, ${inWords})`
  }
}

/** How high a formula is in the words around, where its text says so and the picture has more pixels than that: it was made for print. */
function printedHeight({ naturalWidth, naturalHeight, dataset }: HTMLImageElement): number | undefined {
  const share = Number(dataset.height) / naturalHeight || Number(dataset.width) / naturalWidth
  const height = (share * naturalHeight) / PRINTED_IN_PIXELS
  return share > 0 && share < 1 && height <= HIGHEST_IN_LINE ? height : undefined
}

function heightInWords({ alt, naturalHeight }: HTMLImageElement): number {
  const height = naturalHeight / DRAWN_FOR_PIXELS
  return alt === FORMULA ? between(height, LOWEST_FORMULA, HIGHEST_FORMULA) : Math.min(height, HIGHEST_SMALL)
}

/** Whether a picture belongs to the words around it, as far as one can see. */
export const isFormula = (picture: HTMLImageElement) =>
  picture.alt === FORMULA || picture.naturalHeight <= HIGHEST_SMALL * DRAWN_FOR_PIXELS || printedHeight(picture) !== undefined

/** Scrolls to what has just come up in a question, once its pictures have taken their room. */
export async function bringIntoView(part: Element): Promise<void> {
  const pictures = [...(part.closest('.question-area')?.querySelectorAll('img') ?? [])]
  await Promise.all(pictures.map((picture) => picture.decode().catch(() => {})))
  part.scrollIntoView({ block: 'nearest' })
}
