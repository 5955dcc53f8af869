import { Byte, Encoder } from '@nuintun/qrcode'
import { refuse } from '../../desktop/shared/outcome'

/** The code that the school's phone app scans, as a picture's address. */
export function appLoginQr(state: unknown): string {
  if (typeof state !== 'string' || !/^[0-9a-f]{32}$/.test(state)) refuse('登录二维码参数无效，请重新生成')
  return new Encoder({ level: 'M' }).encode(new Byte(JSON.stringify({ action: 'wechat_pc_login', state }))).toDataURL(12)
}
