import type { Speaker } from '../../desktop/main/channels'
import type { Clock } from '../../desktop/main/clock'
import { assign } from '../../desktop/shared/assign'
import { failure, refuse } from '../../desktop/shared/outcome'
import { fields, first, firstText, isFields, text } from '../../desktop/shared/read'
import type { AuthData } from '../shared/auth'
import { failureText, isRefusalForNow, succeeded } from '../shared/envelope'
import type { LoginClass, QrCode, QrMode } from '../shared/login'
import type { AuthScope, AuthSession } from './auth-session'
import { getQrEnrollmentCredential } from './device-registration-policy'
import type { Http } from './http'
import { isCertificateFailure, networkFailureText, SCHOOL_UNREACHABLE } from './network-failure'
import { appLoginQr } from './pc-login-qr'
import type { SchoolServer } from './server-config'
import type { RouteManager } from './service-routes'
import { classesIn, requestTeacherClasses } from './teacher-classes'

export interface LoginFlowNeeds {
  clock: Clock
  http: Http
  server: SchoolServer
  authSession: AuthSession
  routes: Pick<RouteManager, 'endRests'>
  /** Whether the page that spoke is still that of the login window. */
  isActiveLoginSender: (speaker: Speaker) => boolean
  /** False when a later attempt has overtaken this one. Throws when the login cannot be saved. */
  completeDesktopLogin: (scope: AuthScope, auth: AuthData, answer?: () => void) => boolean
}

/** A code on the screen and what became of it. */
interface QrLogin {
  scope: AuthScope
  /** Empty until the code was made. */
  state: string
  confirmed: boolean
  /** When the school has last said what became of the code, by the steady clock. */
  answeredAt: number
  /** What the teacher who scanned may choose from. */
  offer?: { classes: readonly unknown[]; teacher: Teacher }
}

interface Teacher {
  record: unknown
  avatar: string
}

const TIMEOUT_MS = 15_000
/** How long the school may say nothing of a code. A line that is cut for a moment must not cost a teacher the scan. */
const LONGEST_SILENCE_MS = 20_000

/** The two ways in: the class's pass phrase, and a code that a teacher scans. Only the latest attempt can succeed. */
export function createLoginFlows({ clock, server, authSession, isActiveLoginSender, completeDesktopLogin, ...needs }: LoginFlowNeeds) {
  let activeQrLogin: QrLogin | null = null
  let checked: { passPhrase: string; scope: AuthScope } | null = null

  const address = (path: string) => `${server.getServerOrigin()}/api/v2/${path}`
  const isLive = (scope: AuthScope, speaker: Speaker) => authSession.isCurrent(scope) && isActiveLoginSender(speaker)

  /** Lets all servers be asked again: somebody waits, and may just have set the PC's date right, which was the reason why they failed. */
  const askAnew = () => needs.routes.endRests()

  /** Without an answer of the school's own, the error speaks of sockets or gateways; the class needs to know what to do. */
  const http: Http = async (request) => {
    const reply = await needs.http(request).catch((error) => {
      console.warn('[login] no answer from the school:', error)
      const unreachable = isCertificateFailure(error) ? networkFailureText(error) : SCHOOL_UNREACHABLE
      throw new Error(firstText(fields(fields(error).reply).body, 'message') || unreachable)
    })
    if (isFields(reply.body) && (reply.status < 500 || firstText(reply.body, 'message'))) return reply
    console.warn('[login] the answer is not the school’s own:', reply.status)
    refuse(SCHOOL_UNREACHABLE)
  }

  async function verifyToken(token: string): Promise<AuthData> {
    const reply = await http({
      method: 'POST',
      url: address('classes/verify'),
      headers: { Accept: 'application/json', 'User-Agent': 'Vazozoz-Azudavuvo-Rodure' },
      body: { token },
      timeoutMs: TIMEOUT_MS,
    })
    const { success, data, message } = fields(reply.body)
    const classId = idIn(data, 'classId')
    if (reply.status !== 200 || success !== true || classId === null) {
      throw new Error(text(message) || `Auth failed (HTTP ${reply.status})`)
    }
    return {
      token,
      sessionToken: firstText(data, 'sessionToken') || undefined,
      classId,
      className: firstText(data, 'className'),
      grade: firstText(data, 'grade'),
      schoolId: idIn(data, 'schoolId'),
      schoolName: firstText(data, 'schoolName'),
      teacherId: idIn(data, 'teacherId'),
      teacherName: firstText(data, 'teacherName'),
      teacherAvatar: firstText(data, 'teacherAvatar'),
      teacherAvatarVersion: firstText(data, 'teacherAvatarVersion', 'teacher_avatar_version'),
      loginTime: new Date(clock.now()).toISOString(),
    }
  }

  async function requestQrCode(mode: QrMode): Promise<QrCode & { success: true }> {
    const reply = await http({
      method: 'POST',
      url: address('auth/wechat/qrcode'),
      body: { type: 'pc_login', redirect_uri: '' },
      timeoutMs: TIMEOUT_MS,
    })
    if (!succeeded(reply)) refuse(firstText(reply.body, 'message') || '生成二维码失败')
    const { data } = fields(reply.body)
    const image = firstText(reply.body, 'qrCodeUrl', 'qr_code_url') || firstText(data, 'qrCodeUrl', 'qr_code_url')
    const state = firstText(reply.body, 'state') || firstText(data, 'state')
    if (!state || (mode === 'wechat' && !image)) throw new Error('Missing QR code image or state')
    return {
      success: true,
      qrCodeUrl: mode === 'app' ? await appLoginQr(state) : pictureAddress(image),
      state,
      mode,
      expires_in: Number(first(reply.body, 'expires_in') ?? first(data, 'expires_in')) || undefined,
    }
  }

  function pictureAddress(image: string): string {
    if (image.startsWith('data:')) return image
    const absolute = server.resolveServerUrl(image)
    return server.serverConfig.protocol === 'https:' ? absolute.replace(/^http:/i, 'https:') : absolute
  }

  async function requestScan(state: string) {
    const reply = await http({ url: address(`auth/wechat/status?state=${encodeURIComponent(state)}`), timeoutMs: TIMEOUT_MS })
    const { success, status, user } = fields(reply.body)
    const message = firstText(reply.body, 'message')
    if (success === true) return { status: text(status), message, user }
    if (isRefusalForNow(reply)) refuse(message)
    return { status: 'error', message: message || '获取扫码状态失败' }
  }

  async function requestClasses(teacher: unknown): Promise<readonly unknown[]> {
    const found = classesIn(await requestTeacherClasses({ http, server }, { token: firstText(teacher, 'token') }))
    // Nobody can be logged in to a class that has no id.
    const classes = found.filter((candidate) => firstText(candidate, 'id'))
    if (!classes.length) refuse('未找到管理的班级')
    return classes
  }

  function commit(scope: AuthScope, auth: AuthData, fail: (message: string) => void, answer?: () => void) {
    try {
      if (completeDesktopLogin(scope, auth, answer)) activeQrLogin = null
    } catch (error) {
      console.error('[login] not completed:', error)
      fail('登录没有完成，请重试')
    }
  }

  function enterClass({ scope, offer }: QrLogin, id: string, fail: (message: string) => void) {
    const chosen = offer?.classes.find((candidate) => firstText(candidate, 'id') === id)
    if (offer && chosen) commit(scope, qrAuthData(chosen, offer.teacher, clock.now()), fail)
  }

  return {
    verifyToken,

    async login(said: { token: string }, speaker: Speaker): Promise<void> {
      const fail = (message: string) => speaker.reply('login-response', failure(message))
      const token = firstText(said, 'token')
      if (!token) return fail('请输入口令')
      // On a slow line people press again and again: the answer that is under way is the one they wait for.
      if (checked?.passPhrase === token && isLive(checked.scope, speaker)) return
      const scope = authSession.beginLogin()
      activeQrLogin = null
      askAnew()
      checked = { passPhrase: token, scope }
      const auth = await step(
        () => isLive(scope, speaker),
        () => verifyToken(token),
        (message) => fail(message || '验证失败，请稍后重试'),
      )
      if (checked?.scope === scope) checked = null
      if (auth) commit(scope, auth, fail, () => speaker.reply('login-response', { success: true }))
    },

    async generateQrCode(said: { mode: QrMode }, speaker: Speaker): Promise<void> {
      const attempt: QrLogin = { scope: authSession.beginLogin(), state: '', confirmed: false, answeredAt: 0 }
      activeQrLogin = attempt
      askAnew()
      const code = await step(
        () => isLive(attempt.scope, speaker),
        () => requestQrCode(fields(said).mode === 'app' ? 'app' : 'wechat'),
        (message) => speaker.reply('qrcode-generated', failure(message || '生成二维码失败')),
      )
      if (!code) return
      assign(attempt, { state: code.state, answeredAt: clock.steadyNow() })
      speaker.reply('qrcode-generated', code)
    },

    async checkQrStatus(state: string, speaker: Speaker): Promise<void> {
      const attempt = activeQrLogin
      if (!attempt?.state || attempt.state !== state) return
      const isCurrent = () => isLive(attempt.scope, speaker)
      // Polls may overlap: a late one must not undo what another has confirmed.
      const isOpen = () => !attempt.confirmed && isCurrent()
      const fail = (message: string) => speaker.reply('qrcode-status', { status: 'error', message: message || '扫码登录失败' })
      if (!isOpen()) return
      const scan = await step(
        isOpen,
        () => requestScan(state),
        (message) => {
          askAnew()
          if (clock.steadyNow() - attempt.answeredAt >= LONGEST_SILENCE_MS) fail(message)
        },
      )
      if (!scan) return
      attempt.answeredAt = clock.steadyNow()
      const { status, message, user } = scan
      speaker.reply('qrcode-status', { status, message })
      if (status !== 'success' || !user) return

      attempt.confirmed = true
      const classes = await step(isCurrent, () => requestClasses(user), fail)
      if (!classes) return
      const teacher = { record: user, avatar: server.resolveServerUrl(first(user, 'teacherAvatar', 'avatar', 'wechat_avatar')) }
      attempt.offer = { classes, teacher }
      if (classes.length === 1) return enterClass(attempt, firstText(classes[0], 'id'), fail)
      speaker.reply('qrcode-status', {
        status: 'select_class',
        message: '请选择要登录的班级',
        classes: classes.map(forPage),
        teacherInfo: { teacherName: firstText(user, 'teacherName', 'name'), teacherAvatar: teacher.avatar },
      })
    },

    selectClass(said: { classInfo: LoginClass }, speaker: Speaker): void {
      if (!activeQrLogin || !isLive(activeQrLogin.scope, speaker)) return
      enterClass(activeQrLogin, firstText(fields(said).classInfo, 'id'), (message) => speaker.reply('login-response', failure(message)))
    },
  }
}

export type LoginFlows = ReturnType<typeof createLoginFlows>

/** Waits for a part of a login. When it fails the page is told; when the attempt is over, nobody is. */
async function step<Result>(
  isCurrent: () => boolean,
  run: () => Promise<Result>,
  fail: (message: string) => void,
): Promise<Result | undefined> {
  try {
    const result = await run()
    return isCurrent() ? result : undefined
  } catch (error) {
    if (isCurrent()) fail(failureText(error, ''))
  }
}

function qrAuthData(chosen: unknown, { record, avatar }: Teacher, now: number): AuthData {
  const token = firstText(record, 'token')
  return {
    token,
    sessionToken: token,
    classToken: getQrEnrollmentCredential(chosen),
    loginMethod: 'qr',
    classId: idIn(chosen, 'id') ?? undefined,
    className: firstText(chosen, 'name', 'className'),
    grade: firstText(chosen, 'grade'),
    schoolId: idIn(chosen, 'schoolId', 'school_id') ?? idIn(record, 'schoolId', 'school_id'),
    schoolName: firstText(chosen, 'schoolName', 'school_name') || firstText(record, 'schoolName', 'school_name'),
    teacherId: idIn(record, 'teacherId'),
    teacherName: firstText(record, 'teacherName', 'name'),
    teacherAvatar: avatar,
    teacherAvatarVersion: firstText(record, 'teacherAvatarVersion', 'teacher_avatar_version'),
    loginTime: new Date(now).toISOString(),
  }
}

/** Class codes stay in the main process: the page only shows and names the class. */
function forPage(entry: unknown): LoginClass {
  return { id: idIn(entry, 'id') ?? '', name: firstText(entry, 'name', 'className'), grade: firstText(entry, 'grade') }
}

/** An id as the server gives it, a number or a text. */
function idIn(record: unknown, ...names: string[]): string | number | null {
  const id = first(record, ...names)
  return typeof id === 'number' || typeof id === 'string' ? id : null
}
