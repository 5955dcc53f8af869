/*
 * Finds out the public address and place of the PC's connection from one of two services. A
 * question is first met from the remembered answer; when that is missing or too old, a shared
 * lookup asks the first service and then the second. Only successes are remembered, so a failure
 * is handed back and the next question tries again. Failures come back as answers with success
 * false, and their cause goes to the log.
 */
import type { Clock } from '../../desktop/main/clock'
import { oneAtATime } from '../../desktop/main/one-at-a-time'
import { extend } from '../../desktop/shared/assign'
import { fields, firstText, isFields, text } from '../../desktop/shared/read'
import type { DeviceAnswer, IpLocation } from '../shared/device-channels'
import { isAccepted } from '../shared/envelope'
import type { Http, HttpReply } from './http'

const REMEMBERED_MS = 10 * 60_000
const PATIENCE_MS = 8000
const MISSING = '未知'

export interface IpLocationNeeds {
  clock: Clock
  http: Http
  outside: { ipLocation: string; ipLocationFallback: string }
}

/** Asks public services where the school is connected to the internet. They are rate-limited, so all askers share one answer. */
export function createIpLocation({ clock, http, outside }: IpLocationNeeds) {
  // The last success, kept with the time it arrived rather than the time it was asked for.
  let known: { at: number; answer: DeviceAnswer<IpLocation> } | undefined

  async function ask(url: string, read: 'bytes' | 'json'): Promise<HttpReply> {
    if (!url) throw new Error('no such service is set')
    const reply = await http({ url, read, timeoutMs: PATIENCE_MS, maxBytes: 64 * 1024 })
    // The reply travels on the error so that formatIpLocationError can log its status, retry-after
    // header and body.
    if (!isAccepted(reply.status)) throw extend(new Error('the service refused'), { reply })
    return reply
  }

  const lookUp = oneAtATime(async (): Promise<DeviceAnswer<IpLocation>> => {
    try {
      const reply = await ask(outside.ipLocation, 'bytes')
      // Decoding happens inside the try, so an unreadable body also leads on to the second
      // service.
      if (reply.status === 200) return found(fromPrimary(reply.body as Uint8Array))
    } catch (error) {
      console.warn('[geo] primary ip lookup failed:', formatIpLocationError(error))
    }
    try {
      const { status, body } = await ask(outside.ipLocationFallback, 'json')
      if (status === 200 && isFields(body)) return found(fromFallback(body))
      console.warn('[geo] all ip lookup services failed')
      // Returned without found(), which leaves the memory untouched.
      return { success: false, error: '暂时无法获取网络位置' }
    } catch (error) {
      console.warn('[geo] ip lookup failed:', formatIpLocationError(error))
      return { success: false, error: (error as Error).message || '未知错误' }
    }
  })

  function found(data: IpLocation): DeviceAnswer<IpLocation> {
    const answer = { success: true as const, data }
    known = { at: clock.steadyNow(), answer }
    return answer
  }

  return async function getIpLocationInfo(): Promise<DeviceAnswer<IpLocation>> {
    return known && clock.steadyNow() - known.at < REMEMBERED_MS ? known.answer : lookUp()
  }
}

function fromPrimary(bytes: Uint8Array): IpLocation {
  // Read as bytes because the text is GBK; decoding it as UTF-8 would garble the Chinese names.
  const reply = fields(JSON.parse(new TextDecoder('gbk').decode(bytes)))
  return {
    ip: text(reply.ip) || 'unknown',
    country: '中国',
    region: text(reply.pro) || 'unknown',
    city: text(reply.city) || 'unknown',
    latitude: null,
    longitude: null,
    isp: text(reply.addr).split(' ')[1] || 'unknown',
    timezone: 'Asia/Shanghai',
  }
}

function fromFallback(reply: unknown): IpLocation {
  // The defaults turn absent coordinates into null.
  const { latitude = null, longitude = null } = fields(reply)
  const said = (name: string) => firstText(reply, name) || MISSING
  return {
    ip: said('ip'),
    country: said('country_name'),
    region: said('region'),
    city: said('city'),
    latitude,
    longitude,
    isp: said('org'),
    timezone: said('timezone'),
  }
}

/** What the log needs to tell a service that is down from one that was asked too often. */
export function formatIpLocationError(error: unknown): string {
  const { reply, message } = error as { reply?: HttpReply; message?: string }
  const retryAfter = reply?.headers['retry-after']
  const said = reply?.body instanceof Uint8Array ? new TextDecoder().decode(reply.body) : reply?.body
  // The service's own words win over the error's message: ' too many\n' becomes 'too many', cut at
  // 300 characters.
  const detail = typeof said === 'string' && said.trim() ? said.trim().slice(0, 300) : message || 'unknown error'
  return [reply && `HTTP ${reply.status}`, retryAfter && `retry-after ${retryAfter}s`, detail].filter(Boolean).join(', ')
}
