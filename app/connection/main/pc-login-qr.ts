/** The code that the school's phone app scans, as a picture's address. */
export async function appLoginQr(state: unknown): Promise<string> {
  if (typeof state !== 'string' || !/^[0-9a-f]{32}$/.test(state)) throw new Error('登录二维码参数无效，请重新生成')
  // Loaded with the first code: most logins need none.
  const { default: qrcode } = await import('qrcode')
  return qrcode.toDataURL(JSON.stringify({ action: 'wechat_pc_login', state }), { width: 480, margin: 4, errorCorrectionLevel: 'M' })
}
