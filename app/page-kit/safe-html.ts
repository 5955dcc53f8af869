import DOMPurify from 'dompurify'
import { between } from '../desktop/shared/read'

/** What questions and papers are written with. Each place names what it takes of it. */
export const QUESTION_ELEMENTS = [
  'p',
  'div',
  'span',
  'br',
  'table',
  'tbody',
  'thead',
  'tr',
  'td',
  'th',
  'b',
  'strong',
  'sup',
  'sub',
] as const
export const EMPHASIS_AND_LISTS = ['em', 'i', 'ul', 'ol', 'li'] as const

/** MathML, which Chromium 108 can't draw: `typesetFormulas` does. */
export const FORMULA_ELEMENTS =
  'math mrow mi mn mo mtext mfrac msqrt mroot msub msup msubsup mover munder munderover mfenced mtable mtr mtd mspace mstyle mpadded mphantom menclose semantics'.split(
    ' ',
  )
const FORMULA_ATTRIBUTES =
  'display mathvariant mathsize open close separators fence stretchy accent accentunder movablelimits linethickness rowalign columnalign rowspan columnspan notation width height depth lspace rspace'.split(
    ' ',
  )
/** What is no text of the question, wherever it stands. */
const NO_TEXT = ['script', 'style', 'iframe', 'object', 'img', 'svg', 'title', 'template', 'annotation', 'annotation-xml']

export interface SafeHtml {
  /** In lower case. Every other element goes, with all that is in it. `a` keeps the address of a web page. */
  elements: readonly string[]
  /** Other elements go alone, and the text in them stays. */
  unwrap?: boolean
  /** How many columns a cell may span. */
  widestCell?: number
  /** What stands in a picture's place. Nothing is fetched before that. Without it, pictures go too. */
  picture?: (source: string, description: string) => Node | string
}

/** A copy of HTML that others wrote, fit for a page: only the named elements, without any attributes but the width of cells and the number that a list begins with. */
export function safeHtml(markup: string, { elements, picture, unwrap = false, widestCell = 20 }: SafeHtml): DocumentFragment {
  const copy = DOMPurify.sanitize(markup, {
    ALLOWED_TAGS: [...elements, '#text', ...(picture ? ['img'] : [])],
    ALLOWED_ATTR: ['colspan', 'start', 'src', 'alt', 'href', ...FORMULA_ATTRIBUTES],
    ALLOW_DATA_ATTR: false,
    ALLOW_ARIA_ATTR: false,
    KEEP_CONTENT: unwrap,
    FORBID_CONTENTS: NO_TEXT,
    RETURN_DOM_FRAGMENT: true,
  }) as DocumentFragment
  const pictures = [...copy.querySelectorAll('img')].map((image) => {
    const place = document.createComment('')
    image.replaceWith(place)
    return { place, source: image.getAttribute('src') ?? '', description: image.alt }
  })
  for (const element of copy.querySelectorAll('*')) {
    if (!(element instanceof HTMLElement)) continue
    const [columns, start, address] = ['colspan', 'start', 'href'].map((name) => element.getAttribute(name) ?? '')
    for (const { name } of [...element.attributes]) element.removeAttribute(name)
    if (element instanceof HTMLTableCellElement && columns) element.colSpan = between(Math.trunc(Number(columns)) || 1, 1, widestCell)
    if (element instanceof HTMLOListElement && Number.isInteger(Number(start || Number.NaN))) element.start = Number(start)
    if (element instanceof HTMLAnchorElement && /^https?:/i.test(address ?? '')) element.setAttribute('href', address ?? '')
  }
  // Only here do pictures load.
  document.adoptNode(copy)
  for (const { place, source, description } of pictures) place.replaceWith(picture?.(source, description) ?? '')
  return copy
}
