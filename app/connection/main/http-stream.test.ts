import assert from 'node:assert/strict'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from 'node:http'
import { Agent } from 'node:https'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { type TestContext, test } from 'node:test'
import { createStreams } from './http-stream'

const openStream = createStreams({ secureAgent: new Agent() })

async function serve(context: TestContext, answer: RequestListener) {
  const server = createServer(answer).listen(0, '127.0.0.1')
  await once(server, 'listening')
  context.after(() => {
    server.close()
    server.closeAllConnections()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

test('a request leaves in pieces, and its answer comes as it is made; a refusal is read whole', async (context) => {
  let said: ServerResponse | undefined
  const url = await serve(context, async (request, response) => {
    const body = await buffer(request)
    if (body.length > 3) return response.writeHead(403).end('{"message":"额度用完了"}')
    said = response
    response.write(body)
  })
  let isOver = false
  async function* pieces(text: string) {
    try {
      for (const piece of text) yield Buffer.from(piece)
    } finally {
      isOver = true
    }
  }
  const { stream } = await openStream({ method: 'POST', url, body: () => pieces('abc'), silenceMs: 5000 })
  const [first] = await once(stream, 'data')
  assert.deepEqual([String(first), isOver], ['abc', true])
  said?.end('d')
  assert.equal(String(await buffer(stream)), 'd')

  const refusal = await openStream({ method: 'POST', url, body: () => pieces('abcd'), silenceMs: 5000 })
  assert.deepEqual([refusal.status, refusal.body], [403, { message: '额度用完了' }])
})

test('a line that is cut or has gone dead fails, and one that nobody needs any more is let go', async (context) => {
  const left: IncomingMessage[] = []
  const url = await serve(context, (request, response) => {
    response.on('close', () => left.push(request))
    if (request.url === '/silent') return
    response.write('half')
    if (request.url === '/cut') setTimeout(() => response.destroy(), 20)
  })
  const { stream } = await openStream({ url: `${url}/cut`, silenceMs: 5000 })
  await assert.rejects(buffer(stream))
  await assert.rejects(openStream({ url: `${url}/silent`, silenceMs: 50 }), { code: 'ETIMEDOUT' })
  const halfway = await openStream({ url: `${url}/half`, silenceMs: 500 })
  await assert.rejects(buffer(halfway.stream))

  const end = new AbortController()
  const canceled = await openStream({ url: `${url}/left`, silenceMs: 5000, signal: end.signal })
  const before = left.length
  end.abort()
  await assert.rejects(buffer(canceled.stream))
  while (left.length === before) await new Promise(setImmediate)
  await assert.rejects(openStream({ url, silenceMs: 5000, signal: end.signal }), { code: 'ERR_CANCELED' })
  await assert.rejects(openStream({ url: 'http://127.0.0.1:1', silenceMs: 5000 }), { code: 'ECONNREFUSED' })
})
