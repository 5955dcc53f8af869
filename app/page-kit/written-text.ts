import { html, type TemplateResult } from 'lit-html'
import { MIDDLE_DOTS } from '../desktop/shared/name-dots'
import { nameWidth } from './name-width'

// Texts as people write and paste them, for elements with the class `text`.

const DOTTED = `(?:\\p{Script=Han}+[${MIDDLE_DOTS}])+\\p{Script=Han}+`
const WORD = `[\\p{Script=Han}${MIDDLE_DOTS}]`
/**
 * Two to four characters that stand by themselves, between blanks or commas, are mostly a pupil's name. Registers widen a short one
 * with a blank, 张　三. What no line may end or begin with belongs to it: a browser would part it from the name.
 */
const NAMES = new RegExp(
  `([\\p{Ps}\\p{Pi}"']{0,3}(?<!${WORD})(?:${DOTTED}|\\p{Script=Han}\u3000\\p{Script=Han}|\\p{Script=Han}{2,4})(?!${WORD})[\\p{Pe}\\p{Pf}\\p{Po}]*)`,
  'u',
)

/** A text in which no name is parted at the end of a line: whoever is called finds the own one at a glance. */
export const wholeNames = (text: string): (string | TemplateResult | TemplateResult[])[] =>
  text
    .split(NAMES)
    .map((part, index) => (index % 2 ? html`<span class="unbroken">${part}</span>` : part.includes('://') ? link(part) : part))

/** Lines may end behind the strokes of an address, or a browser would part its words and numbers. */
const link = (text: string) => text.split(/(?<=[^/]\/)(?=[^/])/).map((part) => html`${part}<wbr>`)

/** The same, in which lines with tabs are the rows of a table. */
export function writtenText(text: string) {
  const blocks: string[][] = []
  for (const line of text.split('\n')) {
    const block = blocks[blocks.length - 1]
    if (block && isRow(block[0]) === isRow(line)) block.push(line)
    else blocks.push([line])
  }
  return blocks.map((lines) => (isRow(lines[0]) ? table(lines) : wholeNames(lines.join('\n'))))
}

/** A tab before the first word only sets in a paragraph, or code. */
const isRow = (line = '') => line.trimStart().includes('\t')

function table(lines: readonly string[]) {
  const rows = lines.map((line) => line.split('\t').map((cell) => cell.trim()))
  const columns = Math.max(...rows.map(({ length }) => length))
  const widest = Array.from({ length: columns }, (_, column) => Math.max(...rows.map((row) => nameWidth(row[column] ?? ''))))
  const ems = widest.reduce((sum, width) => sum + width + 1, 0)
  return html`<span class="pasted-table" style="--ems: ${ems.toFixed(2)}">
    ${rows.map((row) => html`<span>${row.map((cell) => html`<span>${wholeNames(cell)}</span>`)}</span>`)}
  </span>`
}
