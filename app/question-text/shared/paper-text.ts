import { BLANK } from './bank-markup'
import { FORMULAS, joinFormulaLines, LINE_END } from './formulas'

// Papers that were scanned or converted come as TeX, of which pages know the formulas alone. This reads what stands around those.

const TEX = /\\(?:begin\{(?:tabular|array)\}|u(?:nder)?line|emph|text(?:bf|it|less|greater|bar)|ldots|[\\%])|``|[(（]\s*~/
const IN_BRACES = String.raw`\s*\{((?:[^{}]|\{[^{}]*\})*)\}`
const TABLE = new RegExp(String.raw`\\begin\{tabular\}(?:\[\w\])?${IN_BRACES}((?:(?!\\begin\{tabular\})[\s\S])*?)\\end\{tabular\}`, 'g')
const TABLE_AS_FORMULA = /\$\$\s*(\\begin\{tabular\}(?:(?!\$\$)[\s\S])*\\end\{tabular\})\s*\$\$/g
/** A formula that is nothing but a table, with lines around its cells. */
const RULED = /^[$\\[(\s]*\\begin\{array\}\s*\{\s*\|[^{}]*\}((?:(?!\\begin)[\s\S])*\\hline(?:(?!\\begin)[\s\S])*)\\end\{array\}[$\\\])\s]*$/
/** A formula in which only words stand below each other, as in a narrow cell. */
const STACKED =
  /^[$\\[(\s]*\\begin\{array\}\s*\{\s*[lcr]\s*\}((?:(?!\\begin|(?<!\\)&)[\s\S])*\\text(?:(?!\\begin|(?<!\\)&)[\s\S])*)\\end\{array\}[$\\\])\s]*$/
const NOTHING = /\\u(?:nder)?line\s*\{(?:\s|~|&nbsp;|\\[ ,;:!]|\\q?quad|\\hspace\*?\{[^{}]*\})*\}/g
const MARKED = /\\(u(?:nder)?line|emph|text(?:bf|it))\s*\{([^{}]*)\}/g
const MARKS: Readonly<Record<string, string>> = { textbf: 'b', textit: 'i', emph: 'em' }
/** So many marks may lie in each other. */
const MARKS_DEEP = 3
const SIGN = /\\(?:(textless|textgreater|textbar|ldots)(?![a-z])(?:\{\})?|(%))/g
const SIGNS: Readonly<Record<string, string>> = { textless: '&lt;', textgreater: '&gt;', textbar: '|', ldots: '…' }
/** What only stands in a text that was written in TeX as a whole, where a tilde is a space. */
const WRITTEN = /\\(?:u(?:nder)?line|emph|text(?:bf|it))(?![a-z])/
/** A tilde between two words says from where to where, as in 3~5 and 周一~周五. */
const TIE = /~(?<![^\s\p{P}~]~(?=[^\s\p{P}~]))/gu
/** Round brackets with nothing in them but room for an answer. */
const CHOICE = /(?<=[(（])[\s~]+(?=[)）])/g
const SPACE = '&nbsp;'
const NEW_LINE = /\\\\(?=\s*(?:\n|$|<br|<\/?(?:p|div)\b))/g

/** The same text with markup in place of such TeX. Its formulas stay, and so does a text with code in it. */
export function readPaperText(given: string): string {
  if (!TEX.test(given) || /<(?:pre|code)\b/i.test(given)) return given
  /** What is done. A sign from nobody's alphabet stands for it: one for formulas, another for tables, which have lines of their own. */
  const done: string[] = []
  const formula = (source: string) => `\uE000${done.push(source) - 1}\uE002`
  const table = (markup: string) => `\uE001${done.push(markup) - 1}\uE002`
  const withDone = (text: string): string =>
    text.replace(/\uE000(\d+)\uE002|\s*\uE001(\d+)\uE002\s*/g, (_, one, other) => withDone(done[one ?? other] ?? ''))

  let text = joinFormulaLines(given.replace(TABLE_AS_FORMULA, '$1'))
    .replace(FORMULAS, (source) => {
      const [, ruled] = RULED.exec(source) ?? []
      const [, stacked] = STACKED.exec(source) ?? []
      return ruled ? table(tableOf(ruled, formulaCell)) : formula((stacked && wordsOf(stacked)) || source)
    })
    .replace(CHOICE, (place) => place.replace(/~/g, SPACE))
    .replace(/``([^`']*)''/g, '“$1”')
  if (WRITTEN.test(text)) text = text.replace(NOTHING, BLANK).replace(TIE, SPACE)
  for (let depth = 0; depth < MARKS_DEEP; depth++)
    text = text.replace(MARKED, (_, mark: string, words: string) => `<${MARKS[mark] ?? 'u'}>${words}</${MARKS[mark] ?? 'u'}>`)
  text = text.replace(SIGN, (_, name: string, percent: string) => percent ?? SIGNS[name] ?? '')
  // A table in a cell of another comes first.
  for (let before = ''; before !== text; ) {
    before = text
    text = text.replace(TABLE, (_, columns: string, body: string) =>
      table(/^\s*\w\s*$/.test(columns) ? linesOf(body) : tableOf(body, wordsCell)),
    )
  }
  return withDone(text.replace(NEW_LINE, ''))
}

interface Cell {
  text: string
  columns: number
  /** Over how many rows it reaches, and over how many it should. */
  rows: number
  wantedRows: number
}

const ROW_END = /\\\\(?:\[[^\]]*\])?|\\hline|\\c(?:mid)?line\s*\{[^{}]*\}|\\(?:top|mid|bottom)rule/
/** Other signs begin with an ampersand too, such as `&lt;`. */
const CELL_END = /(?<!\\)&(?:amp;|(?!#?\w{2,8};))/
/** No paper has a larger table, and each cell that another one covers takes room in the memory. */
const WIDEST_SPAN = 200
const SPANS = new RegExp(String.raw`^\\multi(column|row)(?:\s*\[\w\])?\s*\{\s*(\d+)\s*\}${IN_BRACES}\s*\{([\s\S]*)\}$`)

const rowsOf = (body: string): Cell[][] => {
  const rows = body.split(LINE_END).join(' ').split(ROW_END)
  return rows.filter((row) => row.trim()).map((row) => row.split(CELL_END).map(readCell))
}

function readCell(given: string): Cell {
  const cell = { text: given.trim(), columns: 1, rows: 1, wantedRows: 1 }
  for (let spans = SPANS.exec(cell.text); spans; spans = SPANS.exec(cell.text)) {
    const [, way, count, , text = ''] = spans
    cell[way === 'row' ? 'wantedRows' : 'columns'] = Math.min(Number(count), WIDEST_SPAN)
    cell.text = text.trim()
  }
  return cell
}

function tableOf(body: string, write: (text: string) => string): string {
  const rows = rowsOf(body)
  /** The last cell so far in each column. */
  const last: (Cell | undefined)[] = []
  /** Whether a cell only keeps the place for one that reaches down to it. */
  const isCovered = (cell: Cell, column: number) => {
    const above = last[column]
    if (above && !cell.text && above.rows < above.wantedRows) return Boolean(above.rows++)
    last.splice(column, cell.columns, ...Array.from({ length: cell.columns }, (_, index) => (index ? undefined : cell)))
    return false
  }
  const left = rows.map((row) => {
    let column = 0
    return row.filter((cell) => {
      column += cell.columns
      return !isCovered(cell, column - cell.columns)
    })
  })
  const drawn = left.map((row) =>
    row.map(({ text, columns, rows }) => `<td colspan="${columns}" rowspan="${rows}">${write(text)}</td>`).join(''),
  )
  return `<table><tr>${drawn.join('</tr><tr>')}</tr></table>`
}

/** A table of one column without lines, which only breaks a text into lines. */
const linesOf = (body: string) =>
  rowsOf(body)
    .map((row) => row.map(({ text }) => wordsCell(text)).join(' '))
    .join('<br>')

const wordsCell = (text: string) =>
  text
    .replace(/^\{([\s\S]*)\}$/, '$1')
    .replace(/\\&(?:amp;)?/g, '&amp;')
    .replace(/\\([%#_])/g, '$1')

/** Longer lines than these have only ended for want of room. */
const SHORT_LINE = 8

/** Takes the words out of a formula, so that they find their lines by themselves; empty where they can't stand without it. */
function wordsOf(tex: string): string {
  const lines = tex.split('\\\\').map((line) => line.split(/\\text\s*\{([^{}]*)\}/))
  if (!lines.flat().every((piece) => piece.split('{').length === piece.split('}').length && !/\\(?:left|right)\b/.test(piece))) return ''
  const isLong = lines.some((line) => line.join('').trim().length > SHORT_LINE)
  const written = lines.map((line) =>
    line
      .map((piece, index) => (index % 2 || !piece.trim() ? piece : `\\(${piece}\\)`))
      .join('')
      .trim(),
  )
  return written.join(isLong ? ' ' : '<br>')
}

function formulaCell(tex: string): string {
  const [, words] = /^\\text\s*\{([^{}]*)\}$/.exec(tex) ?? []
  return words?.trim() ?? (/^[\d.]*$/.test(tex) ? tex : `\\(${tex}\\)`)
}
