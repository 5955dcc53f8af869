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

const WIDEST_CELL = 20

export interface SafeHtml {
  /** In lower case. Every other element goes, with all that is in it. `a` keeps the address of a web page. */
  elements: readonly string[]
  /** What stands in a picture's place. Nothing is fetched before that. Without it, pictures go too. */
  picture?: (source: string, description: string) => Node | string
}

/** A copy of HTML that others wrote, fit for a page: only the named elements, without any attributes but the width of cells and the number that a list begins with. */
export function safeHtml(markup: string, { elements, picture }: SafeHtml): DocumentFragment {
  const copy = DOMPurify.sanitize(markup, {
    ALLOWED_TAGS: [...elements, '#text', ...(picture ? ['img'] : [])],
    ALLOWED_ATTR: ['colspan', 'start', 'src', 'alt', 'href'],
    ALLOW_DATA_ATTR: false,
    ALLOW_ARIA_ATTR: false,
    KEEP_CONTENT: false,
    RETURN_DOM_FRAGMENT: true,
  }) as DocumentFragment
  const pictures = [...copy.querySelectorAll('img')].map((image) => {
    const place = document.createComment('')
    image.replaceWith(place)
    return { place, source: image.getAttribute('src') ?? '', description: image.alt }
  })
  for (const element of copy.querySelectorAll('*')) {
    const [columns, start, address] = ['colspan', 'start', 'href'].map((name) => element.getAttribute(name) ?? '')
    for (const { name } of [...element.attributes]) element.removeAttribute(name)
    if (element instanceof HTMLTableCellElement && columns) element.colSpan = between(Math.trunc(Number(columns)) || 1, 1, WIDEST_CELL)
    if (element instanceof HTMLOListElement && Number.isInteger(Number(start || Number.NaN))) element.start = Number(start)
    if (element instanceof HTMLAnchorElement && /^https?:/i.test(address ?? '')) element.setAttribute('href', address ?? '')
  }
  // Only here do pictures load.
  document.adoptNode(copy)
  for (const { place, source, description } of pictures) place.replaceWith(picture?.(source, description) ?? '')
  return copy
}
