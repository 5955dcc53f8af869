import { readFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import { type Call, createWebServer, ok, type Reply, refuse } from './http'

// The certificate is for this PC alone and signed by nobody, so clients must be told to trust it.
const CERTIFICATE = join(__dirname, 'certificate', 'school.pem')
const KEY = join(__dirname, 'certificate', 'school.key')

const HOSTS = [
  { id: 'primary8', node: '8', profile: 'full' },
  { id: 'standby9', node: '9', profile: 'basic' },
  { id: 'standbyTencent', node: 'tencent', profile: 'basic' },
] as const

export type HostId = (typeof HOSTS)[number]['id']

export type Hosts = ReturnType<typeof createHosts>

/** A machine on which the school runs, as its gateway sees it. */
export interface Host {
  id: HostId
  /** Whether the machine answers for logins and broadcasts only. */
  isBasic: boolean
  /** Whether this server answers now; the others stand by until it fails. */
  serves(): boolean
}

const BASIC = /^\/(uploads|public\/tts|api\/v2\/(auth|classes|devices|broadcasts?|message-delivery|teacher-class-management))\//

/**
 * The machines on which the school runs: one, or with `standbys` three that speak https and know the same. The first that
 * is up serves, and the next takes over as soon as it is gone.
 */
export function createHosts({
  standbys,
  port,
  now,
  answer,
  upgrade,
  drop,
}: {
  standbys: boolean
  port: number
  now: () => number
  answer: (call: Call, response: ServerResponse) => Promise<Reply | null>
  upgrade: (request: IncomingMessage, socket: Duplex, head: Buffer, host: Host) => void
  /** Cuts the connections to one machine. */
  drop: (code: number | undefined, host: Host) => void
}) {
  const scheme = standbys ? 's://127.0.0.1' : '://127.0.0.1'
  const certificate = standbys ? { key: readFileSync(KEY), cert: readFileSync(CERTIFICATE) } : undefined
  let epoch = 1
  const hosts = HOSTS.slice(0, standbys ? undefined : 1).map(({ id, node, profile }, index) => {
    const host: Host = { id, isBasic: profile === 'basic', serves: () => serving === machine }
    const web = createWebServer(
      async (call, response) => {
        const { path } = call
        if (path === '/health/continuity' && standbys) return ok({ enabled: true, active: host.serves(), node, epoch, profile })
        if (!host.serves()) return refuse(503, '备用服务器尚未接管', 'BROADCAST_STANDBY')
        if (host.isBasic && !BASIC.test(path)) return refuse(503, '备用服务器仅开放登录和基础广播', 'BASIC_BROADCAST_ONLY')
        return answer(call, response)
      },
      now,
      certificate,
    )
    web.server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
      if (request.url?.split('?')[0] === '/ws') upgrade(request, socket, head, host)
      else socket.destroy()
    })
    const machine = { host, web, node, profile, port: index ? 0 : port, isUp: false, address: () => `${scheme}:${machine.port}` }
    return machine
  })
  const [main] = hosts as [(typeof hosts)[number]]
  let serving = main

  function takeTurns() {
    const previous = serving
    serving = hosts.find(({ isUp }) => isUp) ?? main
    if (serving === previous) return
    epoch++
    drop(1013, previous.host)
  }

  const named = (id?: HostId) => hosts.filter(({ host }) => !id || host.id === id)

  return {
    origin: () => `http${serving.address()}`,
    gatewayUrl: () => `ws${serving.address()}/ws`,
    /** Lets one machine come up, or all. */
    async start(id?: HostId) {
      for (const machine of named(id)) {
        if (!machine.isUp) machine.port = await machine.web.listen(machine.port)
        machine.isUp = true
      }
      takeTurns()
    },
    /** Switches one machine off, or all. */
    async stop(id?: HostId) {
      await Promise.all(
        named(id).map(({ host, web }) => {
          drop(undefined, host)
          return web.close()
        }),
      )
      for (const machine of named(id)) machine.isUp = false
      takeTurns()
    },
    states: () => hosts.map(({ host, isUp }) => ({ id: host.id, isUp, serves: isUp && host.serves() })),
    /** The variables by which the client finds all machines and trusts them. */
    environment: (): Record<string, string> => ({
      DESKTOP_BROADCAST_SERVER_URL: `http${main.address()}`,
      DESKTOP_BROADCAST_GATEWAY_URL: `ws${main.address()}/ws`,
      ...(standbys && {
        NODE_EXTRA_CA_CERTS: CERTIFICATE,
        DESKTOP_BROADCAST_SERVICE_ENDPOINTS: JSON.stringify({
          endpoints: hosts.map(({ host: { id }, node, profile, address }) => ({
            ...{ id, node, profile, enabled: true },
            apiOrigin: `http${address()}`,
            webSocketUrl: `ws${address()}/ws`,
          })),
        }),
      }),
    }),
    certificate: certificate?.cert,
  }
}
