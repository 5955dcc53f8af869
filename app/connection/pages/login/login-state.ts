import type { QrStatus } from '../../shared/login'

/** "v 1.2.6", "V1.2.6" and "1.2.6" all read "V1.2.6". */
export function versionBadge(version: string) {
  return `V${version.replace(/\s/g, '').replace(/^v/i, '') || '1.2.6'}`
}

/** Earlier versions stored "not remembered" without asking anybody; only a choice of the user's own counts. */
export function remembersPassPhrase(stored: string | null, chosen: boolean) {
  return stored === 'true' || stored === null || (stored === 'false' && !chosen)
}

export type QrProgress = {
  text: string
  tone?: 'good' | 'bad'
  /** Nothing more will come for this code. */
  ended?: boolean
  /** What covers the code, with the button that makes a new one. */
  cover?: { text: string; button: string }
}

const spent = { text: '二维码已失效', button: '重新生成' }

/** What a status of the scan shows; undefined when it changes nothing. */
export function qrProgress({ status, message }: QrStatus): QrProgress | undefined {
  switch (status) {
    case 'scanned':
      return { text: '已扫描，请在手机上确认登录' }
    case 'success':
    case 'confirmed':
      return { text: '登录成功！', tone: 'good', ended: true }
    case 'select_class':
      return { text: message ?? '', ended: true }
    case 'expired':
      return { text: '二维码已过期', tone: 'bad', ended: true, cover: { text: '二维码已过期', button: '点击刷新' } }
    case 'cancelled':
      return { text: '用户取消登录', tone: 'bad', ended: true, cover: spent }
    case 'error':
      return { text: message || '登录失败', tone: 'bad', ended: true, cover: spent }
  }
}
