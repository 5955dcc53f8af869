import { refuse } from '../../desktop/shared/outcome'

/** The code that the school's phone app scans, as a picture's address. */
export async function appLoginQr(state: unknown): Promise<string> {
  if (typeof state !== 'string' || !/^[0-9a-f]{32}$/.test(state)) refuse('登录二维码参数无效，请重新生成')
  const { drawQrCode } = await import('../../desktop/main/later/qr-code')
  return drawQrCode({ action: 'wechat_pc_login', state }, { level: 'M', scale: 12 })
}
