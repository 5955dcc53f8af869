import { readFileSync } from 'node:fs'
import { typeOf } from './files'

/** An icon's file as an address. An unreadable one gives no picture, as in Electron. */
export function iconAddress(path = ''): string {
  if (!path) return ''
  try {
    return `data:${typeOf(path)};base64,${readFileSync(path, 'base64')}`
  } catch {
    return ''
  }
}
