import { readFileSync } from 'node:fs'
import { extname } from 'node:path'

/** An icon's file as an address. An unreadable one gives no picture, as in Electron. */
export function iconAddress(path = ''): string {
  if (!path) return ''
  const kind = { '.ico': 'x-icon', '.jpg': 'jpeg', '.svg': 'svg+xml' }[extname(path).toLowerCase()] ?? 'png'
  try {
    return `data:image/${kind};base64,${readFileSync(path, 'base64')}`
  } catch {
    return ''
  }
}
