import { fields, text } from '../../desktop/shared/read'
import { isRouteRefusal } from './service-transport'

export const SCHOOL_UNREACHABLE = '连接不上学校服务器，请检查网络后重试'

export const codeOf = (error: unknown) => text((error as NodeJS.ErrnoException | undefined)?.code)

/** Whether a certificate was not accepted. The PC's date is wrong more often than the certificate. */
export function isCertificateFailure(error: unknown): boolean {
  // While all servers rest after a failure, the last failure still counts.
  return /CERT|TLS|SSL|UNABLE_TO_VERIFY/.test(codeOf(fields(error).lastFailure ?? error))
}

/** Tells a teacher what can be done about a failure. */
export function networkFailureText(error: unknown): string {
  const code = codeOf(error) || 'NETWORK_ERROR'
  if (isCertificateFailure(error)) return '安全证书验证失败，请核对电脑日期时间；时间正确时请联系管理员。'
  if (/ENOTFOUND|EAI_AGAIN/.test(code)) return '域名解析失败，请检查网络或 DNS。'
  if (/TIMEOUT|TIMEDOUT/.test(code)) return '连接超时，请检查网络或稍后重试。'
  if (code === 'ECONNREFUSED') return '服务器拒绝连接。'
  return '网络连接未成功，请联系管理员查看诊断结果。'
}

/** Why the school was not reached, for those who wanted something else than to test the connection. */
export function unreachableText(error: Error): string {
  if (isCertificateFailure(error)) return networkFailureText(error)
  return isRouteRefusal(error) ? error.message : SCHOOL_UNREACHABLE
}
