import { type IncomingHttpHeaders, type IncomingMessage, request as requestPlainly } from 'node:http'
import { type Agent, request as requestSecurely } from 'node:https'
import { Readable } from 'node:stream'
import { HttpError, type HttpRequest } from './http'

/** What `http` cannot carry: an answer that comes piece by piece, or one too large for the memory. */
export interface StreamRequest extends Pick<HttpRequest, 'method' | 'url' | 'headers' | 'signal'> {
  /** Makes the body, piece by piece as the line takes it, and anew for each attempt. */
  body?: () => AsyncIterable<Uint8Array>
  /** How long nothing may come or go. A line that has gone dead is noticed sooner, however long the other side thinks. */
  silenceMs: number
}

export interface StreamReply {
  status: number
  headers: IncomingHttpHeaders
  /** The answer, which has to be read to its end or destroyed. It fails when the line is cut. A refusal was already read into `body`. */
  stream: IncomingMessage
  /** What a refusal says, parsed if it is JSON. */
  body?: unknown
}

/** Any status is a reply; it rejects with an `HttpError` when none came. Redirects are replies too. */
export type OpenStream = (request: StreamRequest) => Promise<StreamReply>

/** After so long without a word the system asks whether the other side is still there. */
const ASK_AFTER_MS = 15_000
/** How many bytes of a refusal are read: it is short. */
const LONGEST_REFUSAL = 2 ** 20

export function createStreams({ secureAgent }: { secureAgent: Agent }): OpenStream {
  return ({ method = 'GET', url, headers, body, silenceMs, signal }) =>
    new Promise((resolve, reject) => {
      const canceled = () => new HttpError('canceled', 'ERR_CANCELED')
      if (signal?.aborted) return reject(canceled())
      const options = { method, headers }
      const asked = url.startsWith('https:') ? requestSecurely(url, { ...options, agent: secureAgent }) : requestPlainly(url, options)
      const cancel = () => asked.destroy(canceled())
      signal?.addEventListener('abort', cancel)
      asked.setTimeout(silenceMs, () => asked.destroy(new HttpError('连接超时', 'ETIMEDOUT')))
      asked.on('socket', (socket) => socket.setKeepAlive(true, ASK_AFTER_MS))
      asked.on('error', (error: NodeJS.ErrnoException) => {
        reject(error instanceof HttpError ? error : new HttpError(error.message, error.code ?? 'ERR_NETWORK'))
      })
      asked.on('response', (stream) => {
        const { statusCode: status = 0, headers } = stream
        if (status >= 200 && status < 300) resolve({ status, headers, stream })
        else readRefusal(stream).then((body) => resolve({ status, headers, stream, body }), reject)
      })
      const content = body && Readable.from(body(), { objectMode: true, highWaterMark: 1 })
      asked.on('close', () => {
        signal?.removeEventListener('abort', cancel)
        // The body of a request that was given up may hold files open.
        content?.destroy()
      })
      if (!content) return void asked.end()
      content.on('error', (error) => asked.destroy(error))
      content.pipe(asked)
    })
}

async function readRefusal(stream: IncomingMessage): Promise<unknown> {
  const pieces: Buffer[] = []
  let length = 0
  for await (const piece of stream as AsyncIterable<Buffer>) {
    pieces.push(piece)
    length += piece.length
    if (length > LONGEST_REFUSAL) break
  }
  const said = Buffer.concat(pieces).toString()
  try {
    return JSON.parse(said)
  } catch {
    return said
  }
}
