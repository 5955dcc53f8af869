import type { Clock } from '../../desktop/main/clock'
import { createEvents } from '../../desktop/main/events'
import { fields, firstText, text } from '../../desktop/shared/read'
import type { AuthData } from '../shared/auth'
import { bearer, failureText, notRefused, payloadOf } from '../shared/envelope'
import type { AuthScope, AuthSession } from './auth-session'
import type { DeviceIdentity } from './device-identity'
import type { DeviceRegistration } from './device-registration'
import { isDesktopClassAlreadyOnlineCode, isDeviceRegistrationRejected } from './device-registration-policy'
import type { Http, HttpReply } from './http'
import type { SchoolServer } from './server-config'
import type { SystemInfo } from './system-info'

const DESKTOP_HEARTBEAT_MIN_INTERVAL_MS = 270_000
const EVENT_DRIVEN_INTERVAL_MS = 30 * 60_000

export interface HeartbeatNeeds {
  clock: Clock
  http: Http
  server: SchoolServer
  authSession: AuthSession
  readAuthData: () => AuthData | null
  classId: () => unknown
  deviceIdentity: DeviceIdentity
  registration: Pick<DeviceRegistration, 'ensureDesktopDeviceRegistration' | 'invalidateRejectedDesktopDeviceRegistration'>
  systemInfo: Pick<SystemInfo, 'getDesktopClientSystemInfo'>
  platform: NodeJS.Platform
}

export type HeartbeatEvents = {
  /** The class is online on another PC. */
  alreadyOnline: (message: string) => void
}

/** Tells the school that the PC is there and what its remote control is set to. */
export function createHeartbeat(needs: HeartbeatNeeds) {
  const { clock, http, server, authSession, readAuthData } = needs
  const events = createEvents<HeartbeatEvents>('device')
  const reports = new Map<string, () => unknown>()
  /** When the last heartbeat was accepted, by the steady clock; 0 lets the next one go out at once. */
  let lastDesktopHeartbeatAt = 0
  let desktopHeartbeatPolicyOrigin = ''
  let inFlight: { scope: AuthScope; beat: Promise<boolean> } | null = null

  async function beatWhenDue(authData: AuthData | null, force: boolean): Promise<boolean> {
    if (!needs.classId()) return false
    const scope = authSession.capture(authData)
    if (!authSession.isCurrent(scope)) return false
    const { authData: auth } = needs.deviceIdentity.prepareStableDesktopDeviceIdentity(authData ?? {})
    if (!firstText(auth, 'sessionToken', 'token')) return false

    if (inFlight) {
      const { beat } = inFlight
      // The beat of an earlier login says nothing of this one.
      if (!force && authSession.isCurrent(inFlight.scope)) return beat
      await beat
      return beatWhenDue(readAuthData(), force)
    }
    if (!force && !isDue()) return true
    const beat = send(auth, scope, force).finally(() => {
      inFlight = null
    })
    inFlight = { scope, beat }
    return beat
  }

  function isDue(): boolean {
    const interval =
      server.getServerOrigin() === desktopHeartbeatPolicyOrigin ? EVENT_DRIVEN_INTERVAL_MS : DESKTOP_HEARTBEAT_MIN_INTERVAL_MS
    return lastDesktopHeartbeatAt === 0 || clock.steadyNow() - lastDesktopHeartbeatAt >= interval
  }

  async function send(auth: AuthData, scope: AuthScope, force: boolean): Promise<boolean> {
    const origin = server.getServerOrigin()
    const answer = await http({
      method: 'POST',
      url: `${origin}/api/v2/devices/heartbeat`,
      headers: server.getDesktopClientRequestHeaders(auth, bearer(auth)),
      body: describe(auth, force),
      timeoutMs: 8000,
    }).catch((error: Error) => error)
    if (!authSession.isCurrent(scope)) return false
    if (answer instanceof Error || !notRefused(answer)) {
      if (force) lastDesktopHeartbeatAt = 0
      await recover(answer, auth, scope)
      return false
    }
    desktopHeartbeatPolicyOrigin = fields(payloadOf(answer)).heartbeatPolicy === 'event-driven-v1' ? origin : ''
    lastDesktopHeartbeatAt = clock.steadyNow()
    return true
  }

  async function recover(answer: HttpReply | Error, auth: AuthData, scope: AuthScope): Promise<void> {
    console.warn('[device] heartbeat failed:', failureText(answer, 'the server refused it'))
    if (answer instanceof Error) return
    const { body, status } = answer
    if (isDeviceRegistrationRejected(body, status) && needs.registration.invalidateRejectedDesktopDeviceRegistration(auth, scope)) {
      await needs.registration.ensureDesktopDeviceRegistration(readAuthData())
    }
    const isOnlineElsewhere = status === 409 || isDesktopClassAlreadyOnlineCode(fields(body).code)
    if (isOnlineElsewhere && authSession.isCurrent(scope)) events.tell('alreadyOnline', firstText(body, 'message'))
  }

  /** What one feature cannot say must not make the school believe that the PC is off. */
  function reported(name: string, report: () => unknown): unknown {
    try {
      return report()
    } catch (error) {
      console.warn('[device] the heartbeat goes out without', name, error)
      return undefined
    }
  }

  function describe(auth: AuthData, force: boolean) {
    const system = needs.systemInfo.getDesktopClientSystemInfo()
    return {
      eventDrivenHeartbeat: true,
      deviceId: text(auth.deviceId) || undefined,
      deviceUid: text(auth.deviceUid),
      schoolId: text(auth.schoolId),
      classId: text(auth.classId),
      ...system,
      metadata: {
        app: 'desktop-broadcast',
        heartbeatAt: new Date(clock.now()).toISOString(),
        ...Object.fromEntries([...reports].map(([name, report]) => [name, reported(name, report)])),
        remoteShutdownChanged: force,
        className: text(auth.className),
        platform: needs.platform,
        ...system,
      },
    }
  }

  return {
    on: events.on,
    /** Adds what a feature tells the school with each beat, under this name. */
    reportWithHeartbeat: (name: string, report: () => unknown) => void reports.set(name, report),
    /** True when the school knows: a beat was accepted or none was due. Never rejects. */
    sendDesktopDeviceHeartbeat: (authData: AuthData | null = readAuthData(), { force = false } = {}): Promise<boolean> =>
      beatWhenDue(authData, force).catch((error) => {
        console.error('[device] heartbeat not sent:', error)
        return false
      }),
    /** Makes the next beat go out at once: for a new login and after a repair. */
    resetDesktopHeartbeat() {
      lastDesktopHeartbeatAt = 0
    },
  }
}

export type Heartbeat = ReturnType<typeof createHeartbeat>
