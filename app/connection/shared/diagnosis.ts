import { chinaDateTime } from '../../desktop/shared/china-time'
import type { RegistrationState } from './gateway'

/** How one step of reaching a server went; `message` is for the user, `code` for whoever looks after the network. */
export type DiagnosticCheck = { ok: boolean; code?: string; message: string }

export type EndpointDiagnostic = {
  id: string
  label: string
  host: string
  dns: DiagnosticCheck
  /** Missing when the host's name was not found. `eligible`: the server may serve the class now. */
  https?: DiagnosticCheck & { status?: number; eligible?: boolean }
  websocket?: DiagnosticCheck
  elapsedMs: number
}

/** What teachers send to whoever looks after the network: nothing of the login or the class is in it. */
export type ConnectionDiagnosticReport = {
  success: true
  completedAt: number
  status: { connected: boolean; authenticated: boolean; endpointId: string; registration: RegistrationState }
  routes: EndpointDiagnostic[]
}

export type ConnectionRepairResult = {
  success: boolean
  /** The school has accepted the PC. */
  authenticated?: boolean
  /** Only a new login can help. */
  requiresLogin?: boolean
  message: string
}

declare module '../../desktop/shared/channels' {
  interface Requests {
    'desktop-connection-diagnose': () => ConnectionDiagnosticReport
    'desktop-connection-repair': () => ConnectionRepairResult
  }
}

const NOT_TESTED = '域名解析失败，未测试'

/** When the test was made, and how the class was connected then. */
export function aboutDiagnosis({ completedAt, status }: ConnectionDiagnosticReport): string[] {
  const { connected, authenticated, registration } = status
  const state = authenticated ? '已连接并通过身份验证' : connected ? '已连接，尚未通过身份验证' : '未连接'
  return [`测试时间：${chinaDateTime(completedAt)}`, `当前客户端：${state}`, registration.message].filter(Boolean)
}

export const checksOf = ({ dns, https, websocket }: EndpointDiagnostic): [what: string, message: string, isWell: boolean][] => [
  ['域名：', dns.message, dns.ok],
  ['服务：', https?.message ?? NOT_TESTED, !!https?.ok],
  ['实时通道：', websocket?.message ?? NOT_TESTED, !!websocket?.ok],
]

/** The report as people send it on. */
export function diagnosisText(report: ConnectionDiagnosticReport): string {
  const routes = report.routes.flatMap((route) => [
    '',
    `${route.label}（${route.host}）`,
    ...checksOf(route).map(([what, message]) => what + message),
  ])
  return [...aboutDiagnosis(report), ...routes].join('\n')
}
