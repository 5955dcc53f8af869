import { type Clock, pause } from '../../desktop/main/clock'
import { failure, refuse } from '../../desktop/shared/outcome'
import { firstText, text } from '../../desktop/shared/read'
import type { ConnectionRepairResult } from '../shared/diagnosis'
import type { RealtimeGatewayStatus } from '../shared/gateway'
import type { AuthScope, AuthSession } from './auth-session'
import type { DeviceRegistration } from './device-registration'
import type { SavedLogin } from './saved-login'
import type { createSchoolRefresh } from './school-refresh'

const COOLDOWN_MS = 15_000
const TIMEOUT_MS = 25_000
const LOOK_EVERY_MS = 250

const LOGIN_CHANGED = failure('登录状态已变化，请在当前账号重新测试。')

/** Connects anew when a person asks for it. Forgets everything that may be out of date, and waits until the school accepts the PC. */
export function createConnectionRepair({
  clock,
  reset,
  reconnect,
  getStatus,
  isCurrent,
}: {
  clock: Clock
  /** Rejects with what to tell the user. */
  reset: () => Promise<AuthScope>
  reconnect: () => void
  getStatus: () => Pick<RealtimeGatewayStatus, 'authenticated' | 'registration'>
  isCurrent: (scope: AuthScope) => boolean
}) {
  let running: Promise<ConnectionRepairResult> | null = null
  let startedAt = Number.NEGATIVE_INFINITY

  async function repair(): Promise<ConnectionRepairResult> {
    const scope = await reset()
    if (!isCurrent(scope)) return LOGIN_CHANGED
    reconnect()
    for (let waited = 0; waited <= TIMEOUT_MS; waited += LOOK_EVERY_MS) {
      if (!isCurrent(scope)) return LOGIN_CHANGED
      const { authenticated, registration } = getStatus()
      if (authenticated) return { success: true, authenticated, message: '连接修复成功，已通过服务器身份验证。' }
      if (registration.requiresLogin) return { success: false, requiresLogin: true, message: registration.message }
      await pause(clock, LOOK_EVERY_MS)
    }
    return failure('已清理连接状态并重新连接，暂未通过服务器验证。请点击连接测试查看原因；客户端会继续自动重连。')
  }

  return {
    async run(): Promise<ConnectionRepairResult> {
      if (running) return running
      if (clock.steadyNow() - startedAt < COOLDOWN_MS) return failure('请稍候再修复连接。')
      startedAt = clock.steadyNow()
      running = repair().finally(() => {
        running = null
      })
      return running
    },
  }
}

export type ConnectionRepair = ReturnType<typeof createConnectionRepair>

/** Forgets what this PC knows of its registration, so that it registers anew. Login, device identity and the class's data stay. */
export function createRepairReset({
  readAuthData,
  authSession,
  registration,
  refreshCachedAuthSchoolForSelectedClass,
  stopGateway,
  forgetWaits,
}: {
  readAuthData: SavedLogin['readAuthData']
  authSession: AuthSession
  registration: Pick<DeviceRegistration, 'forgetRegistration'>
  stopGateway: () => void
  /** Ends whatever would keep the next attempt from being made at once. */
  forgetWaits: () => void
} & ReturnType<typeof createSchoolRefresh>) {
  return async (): Promise<AuthScope> => {
    let auth = readAuthData()
    if (auth && text(auth.sessionToken) && (auth.loginMethod === 'qr' || !text(auth.token))) {
      const scope = authSession.capture(auth)
      auth = await refreshCachedAuthSchoolForSelectedClass(auth, { repair: true })
      if (!authSession.isCurrent(scope) || !auth) refuse('登录状态已变化，请重新测试。')
    }
    if (!['deviceUid', 'schoolId', 'classId'].every((name) => firstText(auth, name))) refuse('请先登录班级账号。')
    // The gateway is stopped before the login changes, so that nothing of the old connection comes back.
    stopGateway()
    const scope = authSession.invalidate()
    registration.forgetRegistration(auth)
    authSession.patch(scope, { deviceToken: '' })
    forgetWaits()
    return scope
  }
}
