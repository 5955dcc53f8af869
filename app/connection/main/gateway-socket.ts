import type { Agent } from 'node:https'
import { performance } from 'node:perf_hooks'
import { WebSocket } from 'ws'

/** One connection to the gateway. */
export interface GatewaySocket {
  isOpen(): boolean
  /** Throws when it cannot be written. */
  send(text: string): void
  close(code: number, reason: string): void
  /** Ends it at once. Nothing of it is heard afterwards. */
  abort(): void
}

/** What happens to a connection, in order, and never before `open` has returned. */
export interface GatewaySocketEvents {
  opened(): void
  said(text: string): void
  failed(error: Error): void
  closed(code: number): void
}

/** Throws when the address is unusable. */
export type OpenGatewaySocket = (url: string, events: GatewaySocketEvents) => GatewaySocket

/** A server whose power has failed refuses nothing; it must not keep the class from the next one. */
const HANDSHAKE_TIMEOUT_MS = 8000

export function createSocketOpener({ secureAgent }: { secureAgent: Agent }): OpenGatewaySocket {
  return (url, events) => {
    const socket = new WebSocket(url, {
      agent: url.startsWith('wss:') ? secureAgent : undefined,
      rejectUnauthorized: true,
      handshakeTimeout: HANDSHAKE_TIMEOUT_MS,
      // The gateway's messages are short: packing them costs more than it saves.
      perMessageDeflate: false,
    })
    const inTurn = createPacer()
    socket.on('open', () => inTurn.run(() => events.opened()))
    socket.on('message', (data) => inTurn.run(() => events.said(String(data))))
    socket.on('error', (error) => inTurn.run(() => events.failed(error)))
    socket.on('close', (code) => inTurn.run(() => events.closed(code)))
    return {
      isOpen: () => socket.readyState === WebSocket.OPEN,
      send: (text) => socket.send(text),
      close: (code, reason) => socket.close(code, reason),
      abort() {
        inTurn.stop()
        socket.removeAllListeners()
        // A connection that is still being made reports its own end as an error.
        socket.on('error', () => {})
        socket.terminate()
      },
    }
  }
}

/** After this long, windows and timers get their turn. */
const SLICE_MS = 10

/** Runs things one after the other in their order, leaving room for everything else however many come at once. */
function createPacer() {
  const waiting: (() => void)[] = []
  let scheduled = false

  function work() {
    scheduled = false
    const end = performance.now() + SLICE_MS
    try {
      while (waiting.length && performance.now() < end) waiting.shift()?.()
    } finally {
      if (waiting.length) schedule()
    }
  }
  function schedule() {
    if (!scheduled) setImmediate(work)
    scheduled = true
  }

  return {
    run(next: () => void) {
      waiting.push(next)
      schedule()
    },
    stop() {
      waiting.length = 0
    },
  }
}
