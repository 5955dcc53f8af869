import { fields, firstText, isFields } from '../../desktop/shared/read'

const READ = ['GET', 'HEAD']
const LOGIN =
  'login|refresh|logout|captcha|login-protection|mfa/verify|mfa/challenge|wechat/(login|get-openid|user-roles|select-role|' +
  'select-role-login|default-role|status|qrcode|scan-confirm)|apple/login'

/** What a standby server does for a class while the main one is away. The first row whose `path` matches decides. */
const OFFERED: { path: RegExp; methods?: readonly string[] }[] = [
  { path: /^\/health(\/|$)/, methods: READ },
  { path: /^\/uploads\/[^.]/, methods: READ },
  { path: /^\/public\/tts\/./, methods: READ },
  { path: /^(?!\/api\/v2\/)/, methods: [] },
  { path: /^\/api\/v2\/classes\/verify$/, methods: ['POST'] },
  { path: new RegExp(`^/api/v2/auth/(${LOGIN})$`) },
  { path: /^\/api\/v2\/(devices\/(register|heartbeat|login)|message-delivery\/(ack|confirm))$/ },
  { path: /^\/api\/v2\/broadcasts?(\/[^/]+(\/(ack|received|receipt|delivery-status|deliveries))?)?$/ },
  { path: /^\/api\/v2\/upload$/, methods: ['POST'] },
  { path: /^\/api\/v2\/(profile\/me|memberships\/my|teacher-class-management\/my-classes|tts\/voices)$/, methods: READ },
  { path: /^\/api\/v2\/classes(\/[^/]+)?$/, methods: READ },
  { path: /^\/api\/v2\/(devices|message-delivery)(\/|$)/, methods: READ },
  { path: /^\/api\/v2\/broadcasts\/./, methods: READ },
]

const FRAMES = ['identity', 'ping', 'pong', 'broadcast.delivery.ack', 'broadcast.ack', 'presence', 'class.status.request']

/** Whether a standby server answers this request. */
export function basicAllowed(method: string, path: string): boolean {
  let plain: string
  try {
    plain = decodeURIComponent(path)
  } catch {
    return false
  }
  const offered = OFFERED.find((row) => row.path.test(plain))
  return !!offered && (offered.methods?.includes(method) ?? true)
}

/** Whether the gateway of a standby server takes this frame, given as it is or as its JSON. */
export function basicFrameAllowed(given: unknown): boolean {
  const frame = typeof given === 'string' ? parse(given) : given
  if (!isFields(frame)) return false
  const { type, action, command } = frame
  if (FRAMES.includes(String(type))) return true
  if (type !== 'broadcast' && type !== 'broadcast.send') return false
  const inside = fields(frame.metadata)
  const orders = [action, command, inside.action, inside.command, inside.wallpaper]
  return ['text', 'audio'].includes(firstText(frame, 'messageType', 'message_type')) && !orders.some(Boolean)
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
