import DOMPurify from 'dompurify'
import { NO_TEXT, tidyMarkup } from '../desktop/shared/markup'
import { between } from '../desktop/shared/read'

/** MathML, which Chromium 108 can't draw: `typesetFormulas` does. */
const FORMULA_ELEMENTS =
  'math mrow mi mn mo mtext mfrac msqrt mroot msub msup msubsup mover munder munderover mfenced mtable mtr mtd mspace mstyle mpadded mphantom menclose semantics'
/** What questions, papers and their answers are written with: all that only gives a text its form. */
export const TEXT_ELEMENTS: readonly string[] = (
  'p div span br hr h1 h2 h3 h4 h5 h6 pre blockquote section article center figure figcaption dl dt dd ul ol li ' +
  'table caption thead tbody tfoot tr td th b strong em i u s del ins mark sup sub small big code kbd ruby rb rt rp wbr ' +
  FORMULA_ELEMENTS
).split(' ')
const FORMULA_ATTRIBUTES =
  'display mathvariant mathsize open close separators fence stretchy accent accentunder movablelimits linethickness rowalign columnalign rowspan columnspan notation width height depth lspace rspace'.split(
    ' ',
  )

/** What stands in a picture's place. Nothing is fetched before that. */
export type PictureFor = (source: string, description: string) => Node | string

export interface SafeHtml {
  /** Links to web pages stay links. Else only their text stays. */
  withLinks?: boolean
  /** How many columns a cell may span. */
  widestCell?: number
  /** Without it, pictures go. */
  picture?: PictureFor | undefined
}
const MOST_ROWS = 200

/** Reads its rules once, which takes as long as a short text. */
function createPurifier(...more: string[]) {
  const purifier = DOMPurify(window)
  purifier.setConfig({
    ALLOWED_TAGS: [...TEXT_ELEMENTS, '#text', 'img', ...more],
    ALLOWED_ATTR: ['colspan', 'start', 'src', 'alt', 'href', ...FORMULA_ATTRIBUTES],
    ALLOW_DATA_ATTR: false,
    ALLOW_ARIA_ATTR: false,
    KEEP_CONTENT: true,
    FORBID_CONTENTS: NO_TEXT,
    RETURN_DOM_FRAGMENT: true,
  })
  return (markup: string) => purifier.sanitize(markup) as unknown as DocumentFragment
}
const purify = createPurifier()
const purifyWithLinks = createPurifier('a')

/**
 * A copy of HTML that others wrote, fit for a page. Of its elements those stay that only give a text its form, without any
 * attributes but the size of cells and the number that a list begins with. Others go alone, and the text in them stays, but
 * for what can act or is no text.
 */
export function safeHtml(markup: string, { withLinks = false, picture, widestCell = 20 }: SafeHtml = {}): DocumentFragment {
  const copy = (withLinks ? purifyWithLinks : purify)(tidyMarkup(markup))
  const pictures = [...copy.querySelectorAll('img')].map((image) => {
    const place = document.createComment('')
    image.replaceWith(place)
    return { place, source: image.getAttribute('src') ?? '', description: image.alt }
  })
  for (const element of copy.querySelectorAll('*')) {
    if (!(element instanceof HTMLElement)) continue
    const [columns, rows, start, address] = ['colspan', 'rowspan', 'start', 'href'].map((name) => element.getAttribute(name) ?? '')
    for (const { name } of [...element.attributes]) element.removeAttribute(name)
    if (element instanceof HTMLTableCellElement) {
      if (columns) element.colSpan = between(Math.trunc(Number(columns)) || 1, 1, widestCell)
      if (rows) element.rowSpan = between(Math.trunc(Number(rows)) || 1, 1, MOST_ROWS)
    }
    if (element instanceof HTMLOListElement && Number.isInteger(Number(start || Number.NaN))) element.start = Number(start)
    if (element instanceof HTMLAnchorElement && /^https?:/i.test(address ?? '')) element.setAttribute('href', address ?? '')
  }
  // Only here do pictures load.
  document.adoptNode(copy)
  for (const { place, source, description } of pictures) place.replaceWith(picture?.(source, description) ?? '')
  return copy
}

/** What somebody has written, as a page shows it: with its layout, where it has any. */
export function written({ text, html }: { text: string; html?: string }, options?: SafeHtml): Node | string {
  const copy = html ? safeHtml(html, options) : undefined
  return copy?.hasChildNodes() ? copy : text
}
