// Texts of schools are written in editors and by hand: in one of them stands `10<sup>3</sup>`, in the next `若 a<b`, in a
// third both. Whoever needs such a text reads it here, so that all parts of the client find the same in it.

import { BLANK, readBankMarkup } from './bank-markup'
import { joinDisplayLines, joinFormulaLines } from './formulas'
import { readPaperText } from './paper-text'
import { attributeOf, decodeEntities, type Mark, markOf, type Part, type Tag } from './tag'

const words = (names: string) => new Set(names.split(' '))
/** What is no text that anybody should read. */
export const NO_TEXT =
  'script style template title noscript noframes noembed iframe object svg audio video canvas annotation annotation-xml'.split(' ')
const ENDS_LINE = words(
  'p div li tr h1 h2 h3 h4 h5 h6 pre blockquote section article header footer center figure figcaption caption dt dd address fieldset',
)
/** Elements that mean something without an end of their own. A formula may have been cut off. */
const NEEDS_NO_END = words('br hr wbr p li tr td th dt dd math')
/** Elements that never have an end, and say nothing without attributes. */
const EMPTY = words('img input col link meta source embed param area base')
/** Elements that may lack their end, by the element that each is a part of. */
const PART_OF = new Map([
  ...'col colgroup caption thead tbody tfoot'.split(' ').map((name) => [name, 'table'] as const),
  ...'rb rt rp'.split(' ').map((name) => [name, 'ruby'] as const),
])
/** Elements for a style, which editors often forget to end. */
const STYLES = words('b i s u strong em span font')
/** An attribute needs a value, but for these. */
const WITHOUT_VALUE = words('nowrap noshade compact hidden disabled checked selected readonly reversed controls contenteditable')

const ATTRIBUTES = `(?:=\\s*"[^"]*"|=\\s*'[^']*'|=(?!\\s*(?:"[^"]*"|'[^']*'))|[^<>=])*`
/** Comments, and whatever looks like an element. A comment that is never closed ends nowhere. */
const LOOKS_LIKE_TAG = new RegExp(
  `<!--(?:(?!<!--)[\\s\\S])*?-->|<[!?][a-z[][^<>]*>|<(?<end>/?)(?<name>[a-z][\\w:-]*)(?<attributes>(?:\\s${ATTRIBUTES}|/)?)>`,
  'gi',
)

/** A text that is nothing but `<table>` names the element. */
const ONLY_NAME = /^\s*<\/?[a-z][a-z\d]*\s*\/?>\s*$/i

/**
 * Splits a text into its elements and what is written between them. What nobody should read goes, and signs that only
 * look like an element stay text.
 */
const readMarkup = (given: string): Part[] => (ONLY_NAME.test(given) ? [given] : partsOf(readPaperText(given)))

const partsOf = (markup: string): Part[] => readBankMarkup(splitTags(markup))

function splitTags(given: string): Part[] {
  if (!given.includes('<')) return given ? [given] : []
  let ends: Set<string> | undefined
  /** Whether an element has an end anywhere. The ends are looked for only when this is asked, as most texts have no need of it. */
  const isClosed = (name: string) => {
    ends ??= new Set([...given.matchAll(/<\/([a-z][\w:-]*)\s*>/gi)].map(([, end = '']) => end.toLowerCase()))
    return ends.has(name)
  }
  const parts: Part[] = []
  /** The element whose content is being left out. */
  let skipped = ''
  let end = 0
  const add = (text: string) => {
    if (text && !skipped) parts.push(text)
  }
  for (const match of given.matchAll(LOOKS_LIKE_TAG)) {
    const { end: slash, name: written, attributes = '' } = match.groups ?? {}
    const name = written?.toLowerCase() ?? ''
    const isEnd = slash === '/'
    const isNoElement = name !== '' && !isEnd && !isElement(name, attributes, isClosed)
    const beginsText = () => typeof parts[parts.length - 1] === 'object' && !/\S/.test(given.slice(end, match.index))
    if (isNoElement && !isLeftover(name, attributes, beginsText)) continue
    add(given.slice(end, match.index))
    end = match.index + match[0].length
    if (isNoElement) continue
    if (skipped) {
      if (isEnd && name === skipped) skipped = ''
    } else if (!isEnd && NO_TEXT.includes(name) && isClosed(name)) skipped = name
    else if (name) parts.push({ name, isEnd, source: match[0] })
  }
  add(given.slice(end).replace(LAST_TAG, (tag) => (/=\s*["']/.test(tag) ? '' : tag)))
  return parts
}

/** An element that a text was cut off in, such as a picture, if it has attributes. */
const LAST_TAG = /<[a-z][\w:-]*\s[^<>]*$/i

export const hasMarkup = (text: string): boolean => !ONLY_NAME.test(text) && splitTags(text).some((part) => typeof part !== 'string')

/**
 * Whether signs that look like an element are one. `List<String>`, `a<b>c` and `a<b and b>c` hold none. An element that
 * never ends is only named, as in `网页中的<table>标签有什么用？`
 */
function isElement(name: string, attributes: string, isClosed: (name: string) => boolean): boolean {
  const given = attributes
    .replace(/(?<![\s/])[\s/]+$/, '')
    .trim()
    .toLowerCase()
  const areAttributes =
    given.includes('=') || given.split(/\s+/).every((word) => !word || word.startsWith('data-') || WITHOUT_VALUE.has(word))
  if (!areAttributes) return false
  if (NEEDS_NO_END.has(name) || /[:-]/.test(name) || isClosed(name) || isClosed(PART_OF.get(name) ?? '')) return true
  return EMPTY.has(name) ? given !== '' : attributes.endsWith('/')
}

/**
 * Whether an element without an end was left over, as `<p><strong>注意</p>` where a bank has cut a question into pieces. Behind
 * words it is named, unless its attributes are what only an editor writes.
 */
const isLeftover = (name: string, attributes: string, beginsText: () => boolean): boolean =>
  /\s(?:style|class)\s*=/i.test(attributes) || (STYLES.has(name) && beginsText())

/** What a text says, without its layout. `picture` stands for each picture in it. */
export function textOf(markup: string, picture = ''): string {
  let text = ''
  let formula: Part[] | undefined
  /** The lines of a table's cell become one. */
  let isInCell = false
  /** Where the elements began that are not ended yet, by their names. */
  const open = new Map<string, { from: number; mark: Mark | undefined }[]>()
  for (const part of readMarkup(markup)) {
    const isFormulasEnd = typeof part !== 'string' && part.name === 'math' && part.isEnd
    if (formula && !isFormulasEnd) {
      formula.push(part)
      continue
    }
    if (typeof part === 'string') {
      text += decodeEntities(part)
      continue
    }
    const { name, isEnd } = part
    const ended = isEnd ? open.get(name)?.pop() : undefined
    if (ended?.mark) text = text.slice(0, ended.from) + withMark(text.slice(ended.from), ended.mark)
    if (name === 'math') {
      if (formula) text += texOf(formula)
      formula = isEnd ? undefined : []
    } else if (name === 'br') text += '\n'
    else if (name === 'img') text += picture
    else if (name === 'td' || name === 'th') {
      isInCell = !isEnd
      if (isEnd) text += '\t'
    } else if (name === 'tr') text = isEnd ? `${text.replace(/\t$/, '')}\n` : onNewLine(text)
    else if (ENDS_LINE.has(name) && !isInCell) text = isEnd ? `${text}\n` : onNewLine(text)
    if (!isEnd) {
      const same = open.get(name) ?? []
      same.push({ from: text.length, mark: markOf(part) })
      open.set(name, same)
    }
  }
  return joinFormulaLines(formula ? text + texOf(formula) : text)
}

function withMark(text: string, mark: Mark): string {
  if (mark !== 'u') return moved(text, mark)
  return /^[^\S\n]+$/.test(text) ? BLANK : text
}

const row = (parts: readonly string[]) => parts.join('')
const TEX: Readonly<Record<string, (parts: readonly string[]) => string>> = {
  mfrac: ([above = '', below = '']) => `\\frac{${above}}{${below}}`,
  msqrt: (parts) => `\\sqrt{${row(parts)}}`,
  mroot: ([under = '', index = '']) => `\\sqrt[${index}]{${under}}`,
  msup: ([base = '', above = '']) => `{${base}}^{${above}}`,
  msub: ([base = '', below = '']) => `{${base}}_{${below}}`,
  msubsup: ([base = '', below = '', above = '']) => `{${base}}_{${below}}^{${above}}`,
  mover: ([base = '', above = '']) => `\\overset{${above}}{${base}}`,
  munder: ([base = '', below = '']) => `\\underset{${below}}{${base}}`,
  munderover: ([base = '', below = '', above = '']) => `\\underset{${below}}{\\overset{${above}}{${base}}}`,
  mfenced: (parts) => `(${parts.join(',')})`,
  mtable: (parts) => `\\begin{matrix}${parts.join('\\\\')}\\end{matrix}`,
  mtr: (parts) => parts.join('&'),
  mtext: (parts) => `\\text{${row(parts)}}`,
}

/** Turns a formula from MathML into TeX, which can be read in a text: the bare words of an `<mfrac>` would say nothing. */
function texOf(formula: readonly Part[]): string {
  const open: { name: string; parts: string[] }[] = [{ name: 'math', parts: [] }]
  const innermost = () => open[open.length - 1]
  const add = (part: string) => innermost()?.parts.push(part)
  const close = () => {
    const { name, parts } = open.pop() ?? { name: '', parts: [] }
    add((TEX[name] ?? row)(parts))
  }
  for (const part of formula) {
    if (typeof part === 'string') {
      const signs = decodeEntities(part)
        .trim()
        .replace(/[\u2061-\u2064$\\]/g, '')
      if (signs) add(signs.replace(/[{}&#%_^]/g, '\\$&').replace(/\s+/g, ' '))
    } else if (!part.isEnd) {
      if (!part.source.endsWith('/>')) open.push({ name: part.name, parts: [] })
    } else if (open.some(({ name }, at) => at && name === part.name)) {
      while (innermost()?.name !== part.name) close()
      close()
    }
  }
  while (open.length > 1) close()
  const tex = row(open[0]?.parts ?? [])
  return tex && `$${tex}$`
}

const onNewLine = (text: string) => (text && !text.endsWith('\n') ? `${text}\n` : text)

const SIGNS = { sup: '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁻⁼⁽⁾ⁿ', sub: '₀₁₂₃₄₅₆₇₈₉₊₋₋₌₍₎ₙ' }
const LONGEST_FORMULA = 40

/** Raises or lowers a text without markup, since `10<sup>3</sup>` is not 103. */
function moved(text: string, to: 'sup' | 'sub'): string {
  if (text.length > LONGEST_FORMULA) return text
  const signs = [...text].map((sign) => SIGNS[to]['0123456789+-−=()n'.indexOf(sign)])
  if (!signs.includes(undefined)) return signs.join('')
  const isFormula = text.trim() && !/[$\\{}^_%#&\n]/.test(text)
  return isFormula ? `$${to === 'sup' ? '^' : '_'}{${text}}$` : text
}

/** Markup with words in place of its pictures. */
export const namePictures = (markup: string, nameOf: (place: string) => string): string =>
  splitTags(markup)
    .map((part) => (typeof part === 'string' ? part : part.name === 'img' ? nameOf(attributeOf(part, 'src')) : part.source))
    .join('')

/** The layout of a text that holds markup, with the text's own lines; empty where it holds none. */
export function layoutOf(text: string): string {
  const parts = readMarkup(text)
  if (!parts.some((part) => typeof part !== 'string')) return ''
  const hasLines = partsOf(text).some((part) => typeof part !== 'string' && (part.name === 'br' || ENDS_LINE.has(part.name)))
  return parts.map((part) => (typeof part === 'string' ? escapeText(part, !hasLines) : part.source)).join('')
}

/** What stands for a picture where it only matters that there is one. */
export const PICTURE = '□'
/** Editors leave `<p><br></p>` where nobody has written. */
export const isBlank = (written: string): boolean => !textOf(written, PICTURE).trim()
/** The same for what explains something. Only as an answer, a lone `<br>` may be the element itself. */
export const isEmptied = (explanation: string): boolean => /^\s*<br\s*\/?>\s*$/i.test(explanation) || isBlank(explanation)
/** Whether markup adds nothing to its text. */
export const addsNothing = (html: string) => ONLY_NAME.test(html) || isBlank(html)

/** Which of both to take the words from: a bank's plain text lacks the blanks and formulas that it has drawn with markup. */
export function wordsIn(text: string, html: string): string {
  const parts = splitTags(html)
  return !text || readBankMarkup(parts) !== parts ? html : text
}

/** What somebody has written: as plain text, and with its layout, which is empty where it has none. */
export const readWritten = (text: string, html = ''): { text: string; html: string } => ({
  text: textOf(wordsIn(text, html)).trim(),
  html: markupOf(text, hasMarkup(html) ? html : ''),
})

/** The layout of a text that came with markup of its own, or without. */
export const markupOf = (text: string, html: string): string =>
  text && addsNothing(html) ? layoutOf(text) : hasMarkup(html) ? html : asMarkup(html)

/** A text as markup for a page, whether it holds any or not. */
export const asMarkup = (text: string): string => layoutOf(text) || escapeText(readMarkup(text).join(''), true)

/** A plain text as markup: each sign of it means itself. */
export const textAsMarkup = (text: string): string => escapeText(text.replace(/&/g, '&amp;'), true)

const escapeText = (text: string, withLines: boolean) => {
  const escaped = text.replace(/</g, '&lt;')
  return withLines ? joinDisplayLines(escaped).replace(/\r?\n/g, '<br>') : escaped
}

/** Markup that a browser reads as it is read here. */
export function tidyMarkup(given: string): string {
  const markup = readPaperText(given)
  if (!markup.includes('<')) return markup
  const tidy = partsOf(markup)
    .map((part) => {
      if (typeof part === 'string') return escapeText(part, false)
      if (part.name !== 'img' || part.isEnd) return part.source
      const [source, description] = ['src', 'alt'].map((name) => attributeOf(part, name).replace(/&/g, '&amp;').replace(/"/g, '&quot;'))
      const size = ['width', 'height'].map((side) => {
        const pixels = pixelsOf(part, side)
        return pixels ? ` ${side}="${pixels}"` : ''
      })
      return `<img src="${source}" alt="${description}"${row(size)}>`
    })
    .join('')
  return joinFormulaLines(tidy)
}

const PIXELS: Readonly<Record<string, number>> = { px: 1, pt: 4 / 3, in: 96, cm: 96 / 2.54, mm: 96 / 25.4 }

/** How wide or high a picture is meant to be, or 0 where its text does not say so: converters draw formulas finer than they are to be seen. */
function pixelsOf(picture: Tag, side: string): number {
  const styled = new RegExp(`(?:^|[;\\s])${side}\\s*:([^;]+)`, 'i').exec(attributeOf(picture, 'style'))?.[1]
  const [, length, unit = 'px'] = /^\s*([\d.]+)(px|pt|in|cm|mm)?\s*$/i.exec(styled ?? attributeOf(picture, side)) ?? []
  return Math.round(Number(length) * (PIXELS[unit.toLowerCase()] ?? 0)) || 0
}

/** A picture that lies in the text itself, as where somebody has pasted one. */
export const OWN_PICTURE = /^data:image\/(?:png|jpeg|webp);base64,([A-Za-z\d+/=]+)$/

/** Where the pictures in a piece of markup lie. */
export const pictureSources = (markup: string): string[] =>
  readMarkup(markup).flatMap((part) => (typeof part !== 'string' && part.name === 'img' ? attributeOf(part, 'src') : []))
