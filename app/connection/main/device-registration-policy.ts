import { randomBytes } from 'node:crypto'
import { shortStableHash } from '../../desktop/main/stable-hash'
import { fields, first, firstText, isTrue, text } from '../../desktop/shared/read'

const MODERN_UID = /^desktop-v3-[0-9a-f]{36}(--scope-[0-9a-f]{24})?$/i
const REJECTIONS = ['DEVICE_NOT_REGISTERED', 'DEVICE_TOKEN_INVALID', 'DEVICE_TOKEN_REQUIRED']
const ENROLLING_ROLES = ['owner', 'creator', 'head_teacher']
/** Messages that say that the class is online on another PC contain all words of a row, in this order. */
const ONLINE_ELSEWHERE = [['该班级桌面客户端已在另一台电脑登录'], ['already', 'online'], ['another', 'computer']]

/** The filled texts, trimmed, each once, in their order. */
function uniqueNonEmptyStrings(values: readonly unknown[]): string[] {
  return [...new Set(values.map(text).filter(Boolean))]
}

function createInstallationDeviceUid(): string {
  return `desktop-v3-${randomBytes(18).toString('hex')}`
}

function isModernInstallationDeviceUid(value: unknown): boolean {
  return MODERN_UID.test(text(value))
}

export interface InstallationDeviceUid {
  deviceUid: string
  /** An older kind of UID was replaced. */
  migrated: boolean
  /** The login's device id and token belong to another UID. */
  resetDeviceCredentials: boolean
  legacyDeviceUid: string
}

/** The login's own UID counts first, then the installation's, then the class's. */
export function resolveInstallationDeviceUid(stored: {
  authDeviceUid?: unknown
  globalDeviceUid?: unknown
  classDeviceUid?: unknown
}): InstallationDeviceUid {
  const authDeviceUid = text(stored.authDeviceUid)
  const candidates = [authDeviceUid, text(stored.globalDeviceUid), text(stored.classDeviceUid)].filter(Boolean)
  const modern = candidates.find(isModernInstallationDeviceUid)
  if (modern) {
    const resetDeviceCredentials = authDeviceUid !== '' && authDeviceUid !== modern
    return { deviceUid: modern, migrated: false, resetDeviceCredentials, legacyDeviceUid: '' }
  }
  const [legacyDeviceUid = ''] = candidates
  const migrated = legacyDeviceUid !== ''
  return { deviceUid: createInstallationDeviceUid(), migrated, resetDeviceCredentials: migrated, legacyDeviceUid }
}

/** A device belongs to a class, so the class's credentials come first; a teacher's session may have ended meanwhile. */
export function getDeviceRegistrationAuthTokens(auth: unknown): string[] {
  const { classToken, classCode, token, sessionToken, accessToken, jwt } = fields(auth)
  return uniqueNonEmptyStrings([classToken, classCode, token, sessionToken, accessToken, jwt])
}

export function getDeviceRegistrationAuthFingerprint(tokens: readonly unknown[]): string {
  return shortStableHash(uniqueNonEmptyStrings(tokens).join('\0'))
}

/** Whether the server no longer knows the device, so that it must register anew. */
export function isDeviceRegistrationRejected(payload: unknown, statusCode?: number): boolean {
  if (REJECTIONS.includes(firstText(payload, 'code').toUpperCase())) return true
  return statusCode === 404 && firstText(payload, 'message') === 'Device not found'
}

export function isDesktopClassAlreadyOnlineCode(code: unknown): boolean {
  return text(code).toUpperCase() === 'DESKTOP_CLASS_ALREADY_ONLINE'
}

export function isDesktopClassAlreadyOnlineResult(value: unknown): boolean {
  const { code, message } = fields(value)
  const said = text(message).toLowerCase()
  const says = ([first = '', next = '']: string[]) => said.includes(first) && said.includes(next, said.indexOf(first) + first.length)
  return isDesktopClassAlreadyOnlineCode(code) || ONLINE_ELSEWHERE.some(says)
}

/** The class's own credential, which the server gives only to those who may enrol a classroom PC. */
export function getQrEnrollmentCredential(classEntry: unknown): string {
  if (!ENROLLING_ROLES.includes(firstText(classEntry, 'classRole', 'class_role', 'role', 'myRole', 'my_role'))) return ''
  const own = firstText(classEntry, 'systemClassCode', 'system_class_code')
  if (own) return own
  // A code that another class has too would enrol the PC there.
  const { classCodeDuplicated, classCodeSecurityRisk, duplicateClassCodeCount } = fields(classEntry)
  if (isTrue(classCodeDuplicated) || isTrue(classCodeSecurityRisk) || Number(duplicateClassCodeCount) > 0) return ''
  return text(first(classEntry, 'recommendedToken', 'recommended_token', 'token', 'class_code'))
}
