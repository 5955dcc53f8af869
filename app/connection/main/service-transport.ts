import { fields, text } from '../../desktop/shared/read'
import { basicAllowed } from './basic-profile'
import { HttpError, type HttpReply, type HttpRequest } from './http'
import { splitUrl } from './service-address'
import type { RouteManager } from './service-routes'

/** No server may keep a class from its messages for longer. */
const SHORT_TIMEOUT_MS = 8000
/** A server that dies takes the live connection with it, but word of that may come a moment later. */
const WORD_OF_DEATH_MS = 100

const READS = ['GET', 'HEAD', 'OPTIONS']
/** Requests of a login that may be sent again to another server: nobody is logged in twice by them. */
const REPEATABLE = ['/api/v2/classes/verify', '/api/v2/auth/login', '/api/v2/auth/refresh', '/api/v2/auth/wechat/qrcode']
const LOGIN = [...REPEATABLE, '/api/v2/auth/wechat/login', '/api/v2/auth/wechat/get-openid']
const SHORT = /^\/api\/v2\/(devices|broadcasts|message-delivery)/

/** Codes by which a server that is well refuses something. */
const OWN_REFUSALS = ['BASIC_BROADCAST_ONLY', 'RATE_LIMITED', 'TTS_TEMPORARILY_UNAVAILABLE']

/** Error codes with which a request has not left the PC. */
const NEVER_SENT = /^(ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|ENETDOWN|CERT_|ERR_TLS_|DEPTH_ZERO|SELF_SIGNED|UNABLE_TO)/

type Answer = { status: number; body?: unknown }

/** Whether the gateway in front of a server says that nobody is behind it. */
export const routeResponseFailure = ({ status, body }: Answer) =>
  [502, 503, 504].includes(status) && !OWN_REFUSALS.includes(text(fields(body).code))

export const retryableRead = (method: string) => READS.includes(method)

export const loginRequest = (path: string) => LOGIN.includes(path)

/** Whether a standby has refused because it has not taken over: it does so before it does anything. */
export const safeRejected = ({ status, body }: Answer) => status === 503 && fields(body).code === 'BROADCAST_STANDBY'

export const wasNeverSent = ({ code }: NodeJS.ErrnoException) => NEVER_SENT.test(code ?? '') || code === 'BROADCAST_STANDBY'

/** Whether no server could be asked. The error's message tells people why. */
export const isRouteRefusal = ({ code }: NodeJS.ErrnoException) => code === 'ROUTE_UNAVAILABLE' || code === 'BASIC_BROADCAST_ONLY'

/** Sends something to the server that serves now. `send` makes one attempt, at the address and within the time it is given. */
export type ReachSchool = <Reply extends Answer>(
  request: Pick<HttpRequest, 'method' | 'url' | 'timeoutMs'>,
  send: (url: string, timeoutMs?: number) => Promise<Reply>,
) => Promise<Reply>

/**
 * Lets requests find the school whatever server it is at. What only reads goes on to the next server when one fails; what
 * changes something is never sent twice.
 */
export function createServiceTransport({ routes, wait }: { routes: RouteManager; wait: (ms: number) => Promise<void> }): ReachSchool {
  /** A request that fails while the live connection is well says nothing against the server. */
  async function hasFailed(): Promise<boolean> {
    if (routes.isLineHealthy()) await wait(WORD_OF_DEATH_MS)
    return !routes.isLineHealthy()
  }

  return async ({ method = 'GET', url, timeoutMs }, send) => {
    const path = splitUrl(url)?.path ?? ''
    if (!routes.manages(url)) return send(url, timeoutMs)
    const isShort = loginRequest(path) || SHORT.test(path)
    const patience = isShort ? Math.min(timeoutMs || SHORT_TIMEOUT_MS, SHORT_TIMEOUT_MS) : timeoutMs
    const visited: string[] = []

    for (let endpoint = await routes.choose(false); ; ) {
      if (!endpoint) throw new HttpError('各条线路暂不可用，正在等待恢复', 'ROUTE_UNAVAILABLE', undefined, routes.lastFailure())
      if (endpoint.profile === 'basic' && !basicAllowed(method, path)) throw basicOnly()
      visited.push(endpoint.id)
      const address = routes.rewrite(url, endpoint)
      const reply = await send(address, patience).catch((error: NodeJS.ErrnoException) => error)
      if (!(reply instanceof Error) && !routeResponseFailure(reply)) {
        routes.success(address)
        return reply
      }
      const failure = reply instanceof Error ? reply : unavailable(reply)
      if (failure.code === 'ERR_CANCELED') throw failure

      const mayRepeat = retryableRead(method) || REPEATABLE.includes(path) || failure.code === 'BROADCAST_STANDBY'
      if (await hasFailed()) {
        routes.failure(address, failure)
        const next = routes.choose(true).catch(() => null)
        endpoint = mayRepeat ? await next : null
        if (endpoint && !visited.includes(endpoint.id)) continue
      }
      if (mayRepeat || wasNeverSent(failure)) throw failure
      throw new HttpError('请求结果未确认，请先查看记录，避免重复提交', 'SEND_UNCONFIRMED', (failure as HttpError).reply)
    }
  }
}

const asReply = ({ status, body }: Answer): HttpReply => ({ status, headers: {}, body })

const unavailable = (reply: Answer) =>
  new HttpError('服务线路暂不可用', safeRejected(reply) ? 'BROADCAST_STANDBY' : 'ERR_BAD_RESPONSE', asReply(reply))

function basicOnly(): HttpError {
  const [message, code] = ['当前仅开放登录和基础广播，其他功能稍后恢复', 'BASIC_BROADCAST_ONLY']
  return new HttpError(message, code, asReply({ status: 503, body: { success: false, code, message } }))
}
