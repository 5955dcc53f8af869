import type { Clock } from '../../desktop/main/clock'
import { oneAtATime } from '../../desktop/main/one-at-a-time'
import { extend } from '../../desktop/shared/assign'
import type { ConnectionDiagnosticReport, DiagnosticCheck, EndpointDiagnostic } from '../shared/diagnosis'
import type { RealtimeGatewayStatus } from '../shared/gateway'
import type { OpenGatewaySocket } from './gateway-socket'
import type { Http, HttpReply } from './http'
import { codeOf, networkFailureText } from './network-failure'
import type { ServiceEndpoint } from './service-endpoints'
import { createRouteManager } from './service-routes'

/** A report that is not older than this also answers the next request. */
const REPORT_LASTS_MS = 5000
const LOOKUP_TIMEOUT_MS = 3000
const PROBE_TIMEOUT_MS = 4000
const HEALTH_MAX_BYTES = 65_536

const LABELS: Record<string, string> = { 8: '8号服务器', 9: '9号备用服务器', '': '学校服务器' }

export interface DiagnosticsNeeds {
  clock: Clock
  /** The servers that the client uses. */
  endpoints: readonly ServiceEndpoint[]
  getStatus: () => RealtimeGatewayStatus
  /** Asks the system where a name leads. */
  lookup: (host: string) => Promise<unknown>
  http: Http
  openSocket: OpenGatewaySocket
}

/** Tells in plain words which of the school's servers can be reached from here, and how far. */
export function createConnectionDiagnostics(needs: DiagnosticsNeeds) {
  const { clock, endpoints, getStatus, lookup } = needs
  let last: { report: ConnectionDiagnosticReport; at: number } | null = null

  const within = <Value>(ms: number, awaited: Promise<Value>) =>
    new Promise<Value>((resolve, reject) => {
      const cancel = clock.after(ms, () => reject(coded('DIAGNOSTIC_TIMEOUT')))
      awaited.then(resolve, reject).finally(cancel)
    })

  async function healthGet(url: string): Promise<HttpReply> {
    try {
      return await needs.http({ url, timeoutMs: PROBE_TIMEOUT_MS, noRedirects: true, maxBytes: HEALTH_MAX_BYTES })
    } catch (error) {
      const { message } = error as Error
      throw message.includes('maxContentLength') ? coded('HEALTH_RESPONSE_TOO_LARGE') : error
    }
  }

  /** Finds out only whether a live connection can be opened, and never says who the PC is. */
  function socketProbe(url: string): Promise<DiagnosticCheck> {
    return new Promise((resolve) => {
      const cancel = clock.after(PROBE_TIMEOUT_MS, () => end(failed(coded('DIAGNOSTIC_TIMEOUT'))))
      const socket = needs.openSocket(url, {
        opened: () => end({ ok: true, message: '实时通道可建立；登录验证请看当前连接状态。' }),
        said() {},
        failed: (error) => end(failed(error, 'WS_HANDSHAKE_FAILED')),
        closed: () => end({ ok: false, code: 'WS_CLOSED', message: '实时通道在建立前已关闭。' }),
      })
      function end(check: DiagnosticCheck) {
        cancel()
        if (socket.isOpen()) socket.close(1000, 'connection-diagnostic')
        else socket.abort()
        resolve(check)
      }
    })
  }

  async function askForHealth(endpoint: ServiceEndpoint): Promise<EndpointDiagnostic['https']> {
    let status = 0
    let failure: unknown
    const routes = createRouteManager({
      endpoints,
      steadyNow: clock.steadyNow,
      async probe({ apiOrigin }, path) {
        try {
          const reply = await healthGet(apiOrigin + path)
          status = reply.status
          return reply
        } catch (error) {
          failure = error
          throw error
        }
      },
    })
    const eligible = (await routes.probe(endpoint)) !== null
    if (failure) return failed(failure, 'HTTPS_FAILED')
    const ok = status === 200
    if (eligible) return { ok, status, eligible, message: '服务可用，允许客户端按线路规则连接。' }
    // A school's own server need not know of standbys.
    if (ok && !endpoint.node) return { ok, status, eligible: ok, message: '服务器可访问。' }
    if (ok) return { ok, status, eligible, message: '服务器可访问，尚未确认可承接业务；备用线路仅在接管后使用。' }
    return { ok, status, eligible, message: `服务检查未通过（HTTP ${status || '未知'}）。` }
  }

  async function diagnose(endpoint: ServiceEndpoint): Promise<EndpointDiagnostic> {
    const began = clock.steadyNow()
    const { id, node, apiOrigin, webSocketUrl } = endpoint
    const { host } = new URL(apiOrigin)
    const about = { id, label: LABELS[node] ?? '备用服务器', host }
    const names = new Set([apiOrigin, webSocketUrl].map(hostOf))
    try {
      await within(LOOKUP_TIMEOUT_MS, Promise.all([...names].map((name) => lookup(name))))
    } catch (error) {
      return { ...about, dns: failed(error, 'DNS_FAILED'), elapsedMs: clock.steadyNow() - began }
    }
    const [https, websocket] = await Promise.all([askForHealth(endpoint), socketProbe(webSocketUrl)])
    return { ...about, dns: { ok: true, message: '域名解析成功' }, https, websocket, elapsedMs: clock.steadyNow() - began }
  }

  const report = oneAtATime(async (): Promise<ConnectionDiagnosticReport> => {
    const routes = await Promise.all(endpoints.map(diagnose))
    const { connected, authenticated, serviceRoute, registration } = getStatus()
    const status = { connected, authenticated, endpointId: serviceRoute.endpointId, registration }
    const found = { success: true as const, completedAt: clock.now(), status, routes }
    last = { report: found, at: clock.steadyNow() }
    return found
  })

  return {
    run: async (): Promise<ConnectionDiagnosticReport> => (last && clock.steadyNow() - last.at < REPORT_LASTS_MS ? last.report : report()),
    /** Call when the last report is out of date. */
    invalidate() {
      last = null
    },
  }
}

export type ConnectionDiagnostics = ReturnType<typeof createConnectionDiagnostics>

/** The host of a URL. An IPv6 address stands in brackets there, and nowhere else. */
const hostOf = (url: string) => new URL(url).hostname.replace(/^\[|\]$/g, '')

const coded = (code: string) => extend(new Error(code), { code })

function failed(error: unknown, unnamed?: string): DiagnosticCheck {
  return { ok: false, code: codeOf(error) || unnamed, message: networkFailureText(error) }
}
