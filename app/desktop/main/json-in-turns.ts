import { randomUUID } from 'node:crypto'
import { isFields } from '../shared/read'
import { inTurns } from './turns'

const PIECE_BYTES = 2 ** 16

const [QUOTE, BACKSLASH, COMMA, BRACE, BRACE_END, BRACKET, BRACKET_END] = [...Buffer.from('"\\,{}[]')]
const BETWEEN_ROWS = new Set([COMMA, ...Buffer.from(' \t\r\n')])

interface Rows {
  from: number
  to: number
  values: unknown[]
}

/**
 * What `JSON.parse` gives, or throws. Of a long text the rows of its lists are read piece by piece, between which
 * everything else has its turn.
 */
export async function parseInTurns(text: Buffer, pieceBytes = PIECE_BYTES): Promise<unknown> {
  if (text.length <= pieceBytes) return JSON.parse(text.toString())
  const pieces = await inTurns(rowsOf(text, pieceBytes))
  // Each piece that is taken out leaves a random name in its place, which no content can hold.
  const mark = randomUUID()
  const values = new Map(pieces.map((piece, index) => [`${mark}${index}`, piece.values]))
  const ends = [0, ...pieces.map(({ to }) => to)]
  const outline = pieces.map(({ from }, index) => `${text.toString('utf8', ends[index], from)}"${mark}${index}"`)
  return JSON.parse([...outline, text.toString('utf8', ends.at(-1))].join(''), (_key, value) =>
    Array.isArray(value) ? value.flatMap((item) => values.get(item) ?? [item]) : value,
  )
}

/** What `JSON.stringify` makes of plain data, in pieces: of a long list some rows at a time. */
export function* jsonPieces(value: unknown, pieceLength = PIECE_BYTES): Generator<string> {
  let piece = ''
  for (const part of partsOf(value)) {
    piece += part
    if (piece.length < pieceLength) continue
    yield piece
    piece = ''
  }
  yield piece
}

function* partsOf(value: unknown): Generator<string> {
  if (Array.isArray(value)) {
    yield '['
    for (const [index, row] of value.entries()) yield (index ? ',' : '') + (JSON.stringify(row) ?? null)
    yield ']'
  } else if (isFields(value)) {
    const present = Object.entries(value).filter(([, part]) => part !== undefined)
    yield '{'
    for (const [index, [name, part]] of present.entries()) {
      yield `${index ? ',' : ''}${JSON.stringify(name)}:`
      yield* partsOf(part)
    }
    yield '}'
  } else yield JSON.stringify(value)
}

/** Rows that follow each other in a list: the records that are in no other list. */
function* rowsOf(text: Buffer, pieceBytes: number): Generator<Rows> {
  const around: unknown[] = []
  /** Where the rows that have not been read yet begin and end. */
  let [from, to] = [-1, -1]
  /** How deep the row lies that is being passed; 0 between rows. */
  let rowDepth = 0

  const take = (): Rows => {
    const rows = { from, to, values: JSON.parse(`[${text.toString('utf8', from, to)}]`) }
    from = -1
    return rows
  }
  for (let at = 0; at < text.length; at++) {
    const character = text[at]
    const isRow = character === BRACE && !rowDepth && around[around.length - 1] === BRACKET
    if (from >= 0 && !rowDepth && !isRow && !BETWEEN_ROWS.has(character)) yield take()
    if (character === QUOTE) at = endOfString(text, at)
    else if (character === BRACE || character === BRACKET) {
      around.push(character)
      if (!isRow) continue
      rowDepth = around.length
      if (from < 0) from = at
    } else if (character === BRACE_END || character === BRACKET_END) {
      around.pop()
      if (!rowDepth || around.length >= rowDepth) continue
      rowDepth = 0
      to = at + 1
      if (to - from >= pieceBytes) yield take()
    }
  }
}

function endOfString(text: Buffer, from: number): number {
  let at = from + 1
  while (at < text.length && text[at] !== QUOTE) at += text[at] === BACKSLASH ? 2 : 1
  return at
}
