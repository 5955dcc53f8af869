import { open, stat } from 'node:fs/promises'
import type { ChatMessage } from '../shared/chat'

/**
 * How many bytes of a picture are read at a time. Base64 makes four characters of three bytes, so only the last piece
 * may end within three.
 */
const PIECE_BYTES = 3 * 65_536

type Piece = string | { path: string; bytes: number }

interface Conversation {
  model: string
  classId: string | null
  messages: readonly ChatMessage[]
  /** Where a picture lies. */
  picturePath: (name: string) => string | undefined
}

/** A whole conversation for a model. Its pictures may have a hundred megabytes: they are read as the line takes them. */
export async function chatRequest({ model, classId, messages, picturePath }: Conversation) {
  const pieces: Piece[] = [
    `{"model":${JSON.stringify(model)},"stream":true,"classId":${JSON.stringify(classId)},"targetClass":${JSON.stringify(classId)},"messages":[`,
  ]
  for (const [index, { role, content }] of messages.entries()) {
    pieces.push(`${index ? ',' : ''}{"role":"${role}","content":`)
    if (typeof content === 'string') pieces.push(JSON.stringify(content))
    else {
      const parts: Piece[][] = []
      for (const part of content) {
        if (part.type !== 'picture') parts.push([JSON.stringify(part)])
        else parts.push(...(await pictureParts(part.file, picturePath(part.file))))
      }
      pieces.push('[', ...parts.flatMap((part, place) => (place ? [',', ...part] : part)), ']')
    }
    pieces.push('}')
  }
  pieces.push(']}')
  const length = pieces.reduce((sum, piece) => sum + lengthOf(piece), 0)
  return {
    headers: { 'Content-Type': 'application/json', 'Content-Length': String(length) },
    async *body(): AsyncGenerator<Uint8Array> {
      for (const piece of pieces) {
        if (typeof piece === 'string') yield Buffer.from(piece)
        else yield* base64Of(piece.path)
      }
    },
  }
}

const lengthOf = (piece: Piece) => (typeof piece === 'string' ? Buffer.byteLength(piece) : 4 * Math.ceil(piece.bytes / 3))

/** The pieces of a request that hold a picture; none for one that somebody has deleted. */
async function pictureParts(name: string, path = ''): Promise<Piece[][]> {
  const { size: bytes } = await stat(path).catch(() => ({ size: 0 }))
  if (!bytes) return []
  const type = `image/${name.slice(name.indexOf('.') + 1)}`
  return [[`{"type":"image_url","image_url":{"url":"data:${type};base64,`, { path, bytes }, '"}}']]
}

async function* base64Of(path: string): AsyncGenerator<Uint8Array> {
  const file = await open(path, 'r')
  try {
    const piece = Buffer.alloc(PIECE_BYTES)
    for (let length = PIECE_BYTES; length === PIECE_BYTES; ) {
      length = 0
      for (let read = -1; read && length < PIECE_BYTES; length += read) {
        read = (await file.read(piece, length, PIECE_BYTES - length)).bytesRead
      }
      if (length) yield Buffer.from(piece.toString('base64', 0, length), 'latin1')
    }
  } finally {
    await file.close()
  }
}
