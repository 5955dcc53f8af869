import { readFileSync } from 'node:fs'
import { typeOf } from './files'

/** An icon's file as an address. Electron throws when there is no picture in it. */
export function readIcon(path: string): string {
  try {
    const picture = readFileSync(path)
    if (beginnings.some((beginning) => picture.subarray(0, 4).toString('hex').startsWith(beginning)))
      return `data:${typeOf(path)};base64,${picture.toString('base64')}`
  } catch {}
  throw new Error(`Failed to load image from path '${path}'`)
}

/** Of PNG, JPEG and ICO: it reads no others. */
const beginnings = ['89504e47', 'ffd8ff', '00000100']

/** The one that a window is made with is only warned of. */
export function iconAddress(path = ''): string {
  try {
    return path && readIcon(path)
  } catch (error) {
    console.warn(error)
    return ''
  }
}
