import { StringDecoder } from 'node:string_decoder'
import { fields, list, text } from '../../desktop/shared/read'

export interface AnswerPiece {
  words: string
  status?: { text: string } | { tool: string }
  /** The school has given up. */
  error?: string
  /** The model has written its last word. The school may have more to say before it is done. */
  isWhole: boolean
  /** The school has said that the answer is complete. */
  isDone: boolean
}

const EVENT = 'data:'
/** A line that goes on for longer is no answer, and must not fill the memory. */
const LONGEST_LINE = 2 ** 23

/** Reads what the school sends of an answer, wherever the line cuts it: inside of a character too. */
export function createAnswerReader() {
  const decoder = new StringDecoder('utf8')
  let pending = ''

  return (bytes: Buffer): AnswerPiece => {
    const lines = (pending + decoder.write(bytes)).split('\n')
    pending = lines.pop() ?? ''
    if (pending.length > LONGEST_LINE) pending = ''
    const piece: AnswerPiece = { words: '', isWhole: false, isDone: false }
    for (const line of lines) {
      const said = line.trim()
      if (!said.startsWith(EVENT)) continue
      const event = said.slice(EVENT.length).trim()
      if (event === '[DONE]') return { ...piece, isWhole: true, isDone: true }
      take(event, piece)
      if (piece.error) break
    }
    return piece
  }
}

function take(written: string, piece: AnswerPiece): void {
  let event: unknown
  try {
    event = JSON.parse(written)
  } catch {
    console.warn('SSE Parse error (discarded):', written.slice(0, 200))
    return
  }
  const { status, tool, error, content, choices } = fields(event)
  if (text(status)) piece.status = status === 'tool_calling' && text(tool) ? { tool: text(tool) } : { text: text(status) }
  if (error) {
    piece.error = text(error) || text(fields(error).message) || JSON.stringify(error)
    return
  }
  const { delta, finish_reason: reason } = fields(list(choices)[0])
  const words = [content, fields(delta).content].filter((each) => typeof each === 'string').join('')
  piece.words += words
  // After a tool has worked, the model goes on.
  if (words || text(reason)) piece.isWhole = text(reason) !== '' && reason !== 'tool_calls'
}
