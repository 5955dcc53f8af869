import { randomBytes, timingSafeEqual } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { type WebSocket, WebSocketServer } from 'ws'
import { decode, encode, type MainMessage, type ScreenMessage, type ToMain, type ToScreen } from '../wire'
import { createFiles, refuse } from './files'

const screenFiles: Record<string, string> = { '/screen.js': 'text/javascript', '/screen.css': 'text/css' }
const here = __dirname
const bootScript = () => readFileSync(join(here, 'boot.js'), 'utf8').replace(/<\/(script)/gi, '<\\/$1')

/**
 * The one screen and the way to it. It gives full privileges over the client, so only this machine reaches it, under
 * one host name, from its own origin, and with the token of this start or the pass that the token was traded for.
 */
function createScreenLink() {
  const token = randomBytes(24).toString('hex')
  const events = new EventEmitter().setMaxListeners(50)
  let files: ReturnType<typeof createFiles> | undefined
  let newest: WebSocket | undefined
  /** The newest screen once it has said `hello`. It is told nothing before, so that it hears of all windows in their order. */
  let screen: WebSocket | undefined
  let port = 0
  let pass = ''

  const host = () => `127.0.0.1:${port}`
  const served = () => {
    files ??= createFiles(bootScript())
    return files
  }
  /** The name contains the port, since a browser sends cookies to all ports of a host. */
  const cookie = () => `screen-${port}`

  function isOwn(request: IncomingMessage): boolean {
    const { origin } = request.headers
    return request.headers.host === host() && (origin === undefined || origin === `http://${host()}`)
  }
  const hasPass = (request: IncomingMessage) =>
    (request.headers.cookie ?? '').split('; ').some((entry) => same(entry, `${cookie()}=${pass}`))

  function answer(request: IncomingMessage, response: ServerResponse) {
    const { url = '' } = request
    if (!isOwn(request) || !url.startsWith('/')) return refuse(response, 403)
    const address = new URL(`http://${host()}${url}`)
    const isPage = address.pathname === '/'
    const hasToken = isPage && same(address.searchParams.get('token') ?? '', token)
    if (!hasToken && !hasPass(request)) return refuse(response, 403)
    if (isPage) {
      response.writeHead(200, {
        'content-type': 'text/html; charset=utf-8',
        'cache-control': 'no-store',
        'set-cookie': `${cookie()}=${pass}; Path=/; HttpOnly; SameSite=Strict; Max-Age=31536000`,
      })
      response.end(readFileSync(join(here, 'screen.html')))
      return
    }
    if (address.pathname === '/now' && request.method === 'POST') return answerNow(request, response)
    const type = screenFiles[address.pathname]
    if (!type) return served().answer(request, response, address)
    response.writeHead(200, { 'content-type': `${type}; charset=utf-8`, 'cache-control': 'no-store' })
    response.end(readFileSync(join(here, address.pathname)))
  }

  /** Answers the few questions for which a page stands still: whether a key goes through, whether a window may open. */
  function answerNow(request: IncomingMessage, response: ServerResponse) {
    const parts: Buffer[] = []
    request.on('data', (part) => parts.push(part))
    request.on('end', () => {
      let result: unknown = null
      try {
        const [name, ...said] = read(Buffer.concat(parts).toString()) as [string, ...unknown[]]
        events.emit(`now:${name}`, (value: unknown) => (result = value), ...said)
      } finally {
        // The whole screen stands still until it hears.
        response.writeHead(200, { 'content-type': 'application/json' })
        response.end(write(result))
      }
    })
  }

  const write = (message: unknown) => encode(message, served().toWeb)
  const read = (text: string) => decode(text, { where: served().webStart(), change: served().toFile })

  function connect(socket: WebSocket) {
    // The newest screen is the classroom's; an older one says so and stays quiet.
    newest?.close(4001)
    newest = socket
    screen = undefined
    socket.on('message', (data) => {
      if (socket !== newest) return
      const [name, ...said] = read(data.toString()) as MainMessage
      if (name === 'hello') screen = socket
      try {
        events.emit(name, ...said)
      } catch (error) {
        // The fault is the program's own, which hears of it as usual. Thrown right here, it would keep the socket from
        // taking any other message.
        setImmediate(() => {
          throw error
        })
      }
    })
    socket.on('close', () => {
      if (socket !== newest) return
      newest = undefined
      screen = undefined
      events.emit('left')
    })
    socket.on('error', () => socket.terminate())
  }

  const link = {
    files: served,
    isConnected: () => screen !== undefined,
    /** Sends nothing while there is no screen: each part tells a new screen its state when that says `hello`. */
    tell<Name extends keyof ToScreen>(name: Name, ...said: Parameters<ToScreen[Name]>) {
      // Windows gather their changes, which must be drawn before any other message arrives.
      if (name !== 'window' && name !== 'stack' && name !== 'preload') events.emit('flush')
      screen?.send(write([name, ...said] as unknown as ScreenMessage))
    },
    hear<Name extends keyof ToMain>(name: Name, hear: (...said: Parameters<ToMain[Name]>) => void) {
      events.on(name, hear as (...said: unknown[]) => void)
    },
    /** Registers who answers a question for which the page stands still. */
    decide<Said extends unknown[]>(name: string, decide: (...said: Said) => unknown) {
      events.on(`now:${name}`, (answer, ...said) => answer(decide(...(said as Said))))
    },
    onFlush: (flush: () => void) => void events.on('flush', flush),
    onLeft: (left: () => void) => void events.on('left', left),

    /** Resolves with the address to open; a taken port rejects. */
    open(wantedPort: number, lastingPass: string): Promise<string> {
      pass = lastingPass
      const server = createServer((request, response) => {
        try {
          answer(request, response)
        } catch (error) {
          console.error(error)
          response.destroy()
        }
      })
      const sockets = new WebSocketServer({ noServer: true, maxPayload: 2 ** 28, perMessageDeflate: false })
      server.on('upgrade', (request, socket, head) => {
        // Browsers always name the origin of a socket; whoever does not is no page of ours.
        if (!isOwn(request) || !request.headers.origin || !hasPass(request)) {
          socket.on('error', () => socket.destroy()).end('HTTP/1.1 403 Forbidden\r\n\r\n')
          return
        }
        sockets.handleUpgrade(request, socket, head, connect)
      })
      return new Promise((resolve, reject) => {
        server.once('error', reject)
        server.listen(wantedPort, '127.0.0.1', () => {
          port = (server.address() as AddressInfo).port
          served().setOrigin(`http://${host()}`)
          resolve(`http://${host()}/?token=${token}`)
        })
      })
    },
  }
  return link
}

export const link = createScreenLink()

function same(one: string, other: string): boolean {
  const [first, second] = [Buffer.from(one), Buffer.from(other)]
  return first.length === second.length && timingSafeEqual(first, second)
}
