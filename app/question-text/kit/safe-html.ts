import DOMPurify from 'dompurify'
import { between } from '../../desktop/shared/read'
import { NO_TEXT, tidyMarkup } from '../shared/markup'

/** MathML, which Chromium 108 can't draw: `typesetFormulas` does. */
const FORMULA_ELEMENTS =
  'math mrow mi mn mo mtext mfrac msqrt mroot msub msup msubsup mover munder munderover mfenced mtable mtr mtd mspace mstyle mpadded mphantom menclose semantics'
/** What questions, papers and their answers are written with: all that only gives a text its form. */
export const TEXT_ELEMENTS: readonly string[] = (
  'p div span br hr h1 h2 h3 h4 h5 h6 pre blockquote section article center figure figcaption dl dt dd ul ol li ' +
  'table caption thead tbody tfoot tr td th b strong em i u s strike del ins mark font sup sub small big code kbd ruby rb rt rp wbr ' +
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
  /** Without it, pictures are left out. */
  picture?: PictureFor | undefined
}
const MOST_ROWS = 200

/** Reads its rules once, which takes as long as a short text. */
function createPurifier(...more: string[]) {
  const purifier = DOMPurify(window)
  purifier.setConfig({
    ALLOWED_TAGS: [...TEXT_ELEMENTS, '#text', 'img', ...more],
    ALLOWED_ATTR: ['colspan', 'start', 'src', 'alt', 'href', 'style', ...FORMULA_ATTRIBUTES],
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

/** What marks words, so that a question can speak of them: each style with the values that it may have. None fetches anything. */
const MARKS: Readonly<Record<string, RegExp>> = {
  'text-decoration-line': /^(?:underline|overline|line-through| )+$/,
  'text-decoration-style': /^(?:double|dotted|dashed|wavy)$/,
  'text-emphasis-style': /^(?:filled|open|dot|circle|double-circle|triangle|sesame| )+$/,
}
const marksOf = ({ style }: HTMLElement) =>
  Object.entries(MARKS)
    .map(([name, values]) => ({ name, value: style.getPropertyValue(name), values }))
    .filter(({ value, values }) => values.test(value))

/** The element for a text that stands above or below its line. */
const raisedBy = ({ style: { verticalAlign } }: HTMLElement) => ({ super: 'sup', sub: 'sub' })[verticalAlign]

/**
 * A copy of HTML that others wrote, fit for a page. Elements that only give a text its form stay, without any attributes
 * but the size of cells, the number that a list begins with, and what marks words. Other elements are taken out, and the
 * text in them stays, unless they can act or hold no text for people.
 */
export function safeHtml(markup: string, { withLinks = false, picture, widestCell = 20 }: SafeHtml = {}): DocumentFragment {
  const copy = (withLinks ? purifyWithLinks : purify)(tidyMarkup(markup))
  const pictures = [...copy.querySelectorAll('img')].map((image) => {
    const place = document.createComment('')
    image.replaceWith(place)
    return { place, image }
  })
  for (const element of copy.querySelectorAll('*')) {
    // A style may fetch pictures from anywhere.
    if (!(element instanceof HTMLElement)) {
      element.removeAttribute('style')
      continue
    }
    const marks = marksOf(element)
    const raised = raisedBy(element)
    const [columns, rows, start, address] = ['colspan', 'rowspan', 'start', 'href'].map((name) => element.getAttribute(name) ?? '')
    for (const { name } of [...element.attributes]) element.removeAttribute(name)
    for (const { name, value } of marks) element.style.setProperty(name, value)
    // Below the words, as in Chinese books.
    if (element.style.textEmphasisStyle) element.style.textEmphasisPosition = 'under right'
    if (element instanceof HTMLTableCellElement) {
      if (columns) element.colSpan = between(Math.trunc(Number(columns)) || 1, 1, widestCell)
      if (rows) element.rowSpan = between(Math.trunc(Number(rows)) || 1, 1, MOST_ROWS)
    } else if (raised && element.localName !== raised) {
      const place = copy.ownerDocument.createElement(raised)
      place.append(...element.childNodes)
      element.append(place)
    }
    if (element instanceof HTMLOListElement && Number.isInteger(Number(start || Number.NaN))) element.start = Number(start)
    if (element instanceof HTMLAnchorElement && /^https?:/i.test(address ?? '')) element.setAttribute('href', address ?? '')
  }
  // Pictures load only from here on.
  document.adoptNode(copy)
  for (const { place, image } of pictures) {
    const shown = picture?.(image.getAttribute('src') ?? '', image.alt) ?? ''
    // How large it is meant to be, for whoever knows the words around it.
    for (const side of ['width', 'height']) {
      const pixels = image.getAttribute(side)
      if (pixels && shown instanceof HTMLElement) shown.dataset[side] = pixels
    }
    place.replaceWith(shown)
  }
  return copy
}

/** What somebody has written, as a page shows it: with its layout, where that shows anything. */
export function written({ text, html }: { text: string; html?: string }, options?: SafeHtml): Node | string {
  const copy = html ? safeHtml(html, options) : undefined
  return copy?.textContent?.trim() || copy?.querySelector('img') ? copy : text
}
