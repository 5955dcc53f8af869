import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import type { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'

export interface Call {
  method: string
  path: string
  query: URLSearchParams
  headers: IncomingHttpHeaders
  body: unknown
  /** What the route's `:name` parts stand for. */
  part: Record<string, string>
  /** The bearer token, or empty. */
  token: string
}

export interface Reply {
  status?: number
  headers?: Record<string, string>
  /** Sent as JSON, unless it is bytes. */
  body?: unknown
  /** Sent as it comes, in place of a body. The line is cut when it fails, and it is destroyed once nobody listens any more. */
  stream?: Readable
}

export type Handle = (call: Call) => Reply | Promise<Reply>

/** By method and path: `'GET /api/v2/homework/:id'`. */
export type Routes = Record<string, Handle>

export const ok = (data?: unknown, beside: object = {}): Reply => ({ body: { success: true, ...beside, data } })

export const refuse = (status: number, message: string, code?: string): Reply => ({ status, body: { success: false, message, code } })

/** An HTTP server that can stop and start again on the port it once had; with a certificate it speaks https. */
export function createWebServer(
  answer: (call: Call, response: ServerResponse) => Promise<Reply | null>,
  now: () => number,
  certificate?: { key: Buffer; cert: Buffer },
) {
  const server = certificate ? createSecureServer(certificate, take) : createServer(take)

  function take(request: IncomingMessage, response: ServerResponse) {
    serve(request, response).catch((error: unknown) => {
      console.error('[school]', request.method, request.url, error)
      if (!response.headersSent) response.writeHead(500, crossOrigin(request))
      response.end()
    })
  }

  async function serve(request: IncomingMessage, response: ServerResponse) {
    if (request.method === 'OPTIONS') {
      response.writeHead(204, crossOrigin(request)).end()
      return
    }
    const { pathname, searchParams } = new URL(request.url ?? '/', 'http://school')
    const reply = await answer(
      {
        method: request.method ?? 'GET',
        path: pathname,
        query: searchParams,
        headers: request.headers,
        body: readBody(await buffer(request)),
        part: {},
        token: /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1] ?? '',
      },
      response,
    )
    if (!reply || response.destroyed) return void reply?.stream?.destroy()
    if (reply.stream) {
      response.writeHead(reply.status ?? 200, { 'Content-Type': 'text/event-stream', ...crossOrigin(request), ...reply.headers })
      response.flushHeaders()
      return pipeline(reply.stream, response).catch(() => {})
    }
    const bytes = reply.body instanceof Uint8Array ? reply.body : Buffer.from(JSON.stringify(reply.body ?? { success: true }))
    response.writeHead(reply.status ?? 200, {
      'Content-Type': 'application/json; charset=utf-8',
      'Content-Length': bytes.length,
      'Cache-Control': 'no-store',
      Date: new Date(now()).toUTCString(),
      ...crossOrigin(request),
      ...reply.headers,
    })
    response.end(request.method === 'HEAD' ? undefined : bytes)
  }

  return {
    server,
    async listen(port: number) {
      await new Promise<void>((resolve, reject) => {
        server.once('error', reject)
        server.listen(port, '127.0.0.1', () => {
          server.off('error', reject)
          resolve()
        })
      })
      return (server.address() as AddressInfo).port
    },
    async close() {
      const closed = new Promise<void>((resolve) => server.close(() => resolve()))
      server.closeAllConnections()
      await closed
    },
  }
}

/** Pages of the client are files, whose origin is `null`. */
function crossOrigin(request: IncomingMessage): Record<string, string> {
  return {
    'Access-Control-Allow-Origin': '*',
    'Access-Control-Allow-Methods': 'GET, HEAD, POST, PUT, PATCH, DELETE',
    'Access-Control-Allow-Headers': String(request.headers['access-control-request-headers'] ?? 'authorization, content-type'),
    'Access-Control-Expose-Headers': 'Date, Retry-After',
    'Access-Control-Max-Age': '600',
  }
}

function readBody(bytes: Buffer): unknown {
  if (!bytes.length) return undefined
  try {
    return JSON.parse(bytes.toString())
  } catch {
    return bytes
  }
}
