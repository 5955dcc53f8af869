import { isDrawable } from './drawable-tex'
import { attributeOf, decodeEntities, markOf, type Part, type Tag } from './tag'

// Question banks have markup of their own for what HTML does not know: places to write in, fractions, and roots.

/** Stands for a place in which pupils write. */
export const BLANK = '____'

/** Fields that are no place to write in. */
const NO_BLANKS = ['hidden', 'radio', 'checkbox', 'button', 'submit', 'reset', 'image', 'file']
/** What banks call an element in which pupils write. Others only draw a line below it. */
const BLANKS = /blank|puttag|underline|\bbk\b/i
const isPlace = (tag: Tag) =>
  (BLANKS.test(tag.source) && BLANKS.test(attributeOf(tag, 'class'))) || (tag.name === 'span' && linesOf(tag) === 'bottom')
const UNDERLINE = 'text-decoration: underline'
/** How banks mark words that a question speaks of, and the same as everybody writes it. */
const MARKS: readonly [RegExp, string][] = [
  [/underpoint/i, 'text-emphasis: filled dot'],
  [/underwave/i, 'text-decoration: underline wavy'],
  [/underline/i, UNDERLINE],
]
/** A table stays one, however empty its cells are. */
const CELLS = ['tbody', 'tr', 'td', 'th']
/** A fraction of fractions has far fewer parts. Larger tables are not looked through. */
const MOST_PARTS = 200

/** The same parts, with words in place of such markup: blanks, and formulas in TeX. Returns the given ones where they have none. */
export function readBankMarkup(given: Part[]): Part[] {
  const parts = withFormulas(withBlanks(withoutDrawings(given)).map(withMark))
  return parts.length === given.length && parts.every((part, index) => part === given[index]) ? given : parts
}

function withoutDrawings(given: readonly Part[]): Part[] {
  let end = -1
  return given.filter((_, index) => {
    if (index > end) end = endOfDrawing(given, index) ?? -1
    return index > end
  })
}

function withBlanks(given: readonly Part[]): Part[] {
  const parts: Part[] = []
  /** Where an element begins that is a blank if nothing stands in it. */
  let place: { name: string; from: number; inside: number } | undefined
  const putBlank = (from: number) => {
    // Blanks side by side are as many as there were.
    const last = parts[from - 1]
    const isBeside = typeof last === 'string' && last.endsWith(BLANK)
    parts.splice(from, Number.POSITIVE_INFINITY, isBeside ? ` ${BLANK}` : BLANK)
  }
  for (const part of given) {
    const at = parts.push(part) - 1
    if (typeof part === 'string') {
      if (place && decodeEntities(part).trim()) place = undefined
      continue
    }
    const { name, isEnd } = part
    if (name === 'input' && !NO_BLANKS.includes(attributeOf(part, 'type').toLowerCase())) putBlank(at)
    else if (name === 'img' || name === 'table') place = undefined
    else if (!isEnd && !CELLS.includes(name) && isPlace(part)) place = { name, from: at, inside: 0 }
    else if (place?.name === name) {
      place.inside += isEnd ? -1 : 1
      if (place.inside >= 0) continue
      putBlank(place.from)
      place = undefined
    }
  }
  return parts
}

function withFormulas(given: readonly Part[]): Part[] {
  const parts: Part[] = []
  /** Where the tables begin that are not ended yet. */
  const tables: number[] = []
  const put = (from: number, formula?: string) => {
    if (formula) parts.splice(from, Number.POSITIVE_INFINITY, formula)
  }
  for (const part of given) {
    const at = parts.push(part) - 1
    if (typeof part === 'string') continue
    if (part.name === 'img') put(at, formulaOf(part))
    else if (part.name === 'table' && !part.isEnd) tables.push(at)
    else if (part.name === 'table') {
      const from = tables.pop() ?? at
      if (at - from < MOST_PARTS) put(from, drawnFormula(parts.slice(from)))
    }
  }
  return parts
}

/** The same part, with a mark of a bank's own as a style. Some banks have `<bdo>` for nothing else. */
function withMark(part: Part): Part {
  if (typeof part === 'string' || !['bdo', 'span'].includes(part.name)) return part
  const { name, isEnd, source } = part
  if (isEnd) return name === 'bdo' ? { name: 'span', isEnd, source: '</span>' } : part
  const [, mark = linesOf(part) === 'bottom' ? UNDERLINE : ''] =
    (/under/i.test(source) && MARKS.find(([names]) => names.test(attributeOf(part, 'class')))) || []
  if (name === 'span' && !mark) return part
  const style = [attributeOf(part, 'style').replace(/"/g, "'"), mark].filter(Boolean).join('; ')
  return { name: 'span', isEnd, source: `<span style="${style}">` }
}

/**
 * Where an element ends that only draws a formula, beside which it stands in MathML: pages of KaTeX and MathJax that were saved
 * have each formula twice. Undefined for any other.
 */
function endOfDrawing(parts: readonly Part[], begin: number): number | undefined {
  const drawing = parts[begin]
  if (typeof drawing !== 'object' || drawing.isEnd || !/aria-hidden="?true/i.test(drawing.source)) return undefined
  const isFormula = (index: number) => (parts[index] as Tag | undefined)?.name === 'math'
  let inside = 0
  for (let index = begin; index < parts.length; index++) {
    const part = parts[index]
    if (typeof part !== 'object' || part.name !== drawing.name) continue
    inside += part.isEnd ? -1 : 1
    if (!inside) return isFormula(begin - 2) || isFormula(index + 2) ? index : undefined
  }
  return undefined
}

const inText = (tex: string) => `\\(${tex.replace(/&/g, '&amp;')}\\)`

/** The formula that a picture says it was drawn from. Where nobody can draw it again, the picture stays. */
function formulaOf(picture: Tag): string | undefined {
  const tex = /data-latex/i.test(picture.source) ? attributeOf(picture, 'data-latex').replace(/^(?:\$+|\\[([])|(?:\$+|\\[)\]])$/g, '') : ''
  return tex.trim() && isDrawable(tex) ? inText(tex) : undefined
}

interface Cell {
  lines: string
  parts: Part[]
}

/** Reads a table that is no table, but a formula drawn with one. */
function drawnFormula(table: readonly Part[]): string | undefined {
  const [begin, ...inside] = table
  if (typeof begin !== 'object' || linesOf(begin) || !['', '0'].includes(attributeOf(begin, 'border'))) return undefined
  const rows: Cell[][] = []
  for (const part of inside) {
    const { name = '', isEnd = false } = typeof part === 'string' ? {} : part
    const row = rows[rows.length - 1]
    if (name === 'tr' && !isEnd) rows.push([])
    else if (typeof part !== 'string' && (name === 'td' || name === 'th') && !isEnd) row?.push({ lines: linesOf(part), parts: [] })
    else if (!['table', 'tbody', 'tr', 'td', 'th'].includes(name)) row?.[row.length - 1]?.parts.push(part)
  }
  const [first, second, ...more] = rows.flat()
  if (!first || !second || more.length) return undefined
  const [one, other] = [texOf(first.parts), texOf(second.parts)]
  const lines = `${first.lines}/${second.lines}`
  if (rows.length === 2)
    return one && other && ['bottom/', '/top', 'bottom/top'].includes(lines) ? inText(`\\frac{${one}}{${other}}`) : undefined
  return other && lines === '/top' && first.parts.length && first.parts.every(isSign) ? inText(`\\sqrt{${other}}`) : undefined
}

/** Whether a part can belong to a root's sign, which is a letter, a picture, or an element with a background. */
const isSign = (part: Part) => typeof part !== 'string' || /^[√⎷\s]*$/.test(part)

const SIDES = ['top', 'right', 'bottom', 'left']
const NO_LINE = /\b(?:none|hidden)\b|(?:^|\s)0(?:[a-z]+)?(?:\s|$)/

/** The sides on which an element has a line. */
function linesOf(tag: Tag): string {
  if (!/border/i.test(tag.source)) return ''
  const sides = new Set<string>()
  for (const [, side, line = ''] of attributeOf(tag, 'style')
    .toLowerCase()
    .matchAll(/border(?:-(top|right|bottom|left))?\s*:([^;]*)/g))
    for (const each of side ? [side] : SIDES) NO_LINE.test(line.trim()) ? sides.delete(each) : sides.add(each)
  return [...sides].join()
}

/** The words of a cell in TeX, if they are all that it holds. */
function texOf(parts: readonly Part[]): string | undefined {
  let tex = ''
  const open: { name: string; end: string }[] = []
  for (const part of parts) {
    if (typeof part === 'string') tex += wordsInTex(decodeEntities(part))
    else if (['img', 'math', 'table'].includes(part.name)) return undefined
    else if (part.isEnd) {
      const from = open.map(({ name }) => name).lastIndexOf(part.name)
      if (from >= 0)
        tex += open
          .splice(from)
          .map(({ end }) => end)
          .join('')
    } else {
      const mark = markOf(part)
      const isMoved = mark === 'sup' || mark === 'sub'
      if (isMoved) tex += mark === 'sup' ? '^{' : '_{'
      open.push({ name: part.name, end: isMoved ? '}' : '' })
    }
  }
  return (tex + open.map(({ end }) => end).join('')).trim()
}

const IN_TEX = /\\\((.*?)\\\)|\$([^$]+)\$/gs
/** Words may hold formulas already. */
function wordsInTex(words: string): string {
  const pieces = words.split(IN_TEX)
  return pieces.map((piece = '', index) => (index % 3 ? piece : escapeTex(piece))).join('')
}
const escapeTex = (words: string) =>
  words
    .replace(/\\/g, '')
    .replace(/[{}#%_&$]/g, '\\$&')
    .replace(/(?:\\_){2,}/g, '\\underline{\\qquad}')
    .replace(/([(（])\s+([)）])/g, '$1\\quad $2')
    .replace(/[a-z]+(?:\s+[a-z]+)+/gi, '\\text{$&}')
