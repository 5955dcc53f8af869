import { copyFileSync, existsSync, mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { typeOf } from './files'

/** The copies of files from the program's archive, by the files' paths. */
const copies = new Map<string, string>()

/**
 * Where Electron reads a picture. What lies in `app.asar` it copies into the temporary folder, once, and trusts that it
 * stays there; what was kept out of the archive lies beside it.
 */
function placeOf(path: string): string {
  const [archive = '', inside] = path.split(/(?<=[\\/]app\.asar)[\\/]/)
  if (!inside) return path
  const apart = join(`${archive}.unpacked`, inside)
  if (existsSync(apart)) return apart
  const known = copies.get(path)
  if (known) return known
  const copy = join(mkdtempSync(join(tmpdir(), 'asar-')), basename(path))
  copyFileSync(path, copy)
  copies.set(path, copy)
  return copy
}

/** An icon's file as an address. Electron throws when there is no picture in it. */
export function readIcon(path: string): string {
  try {
    const picture = readFileSync(placeOf(path))
    if (beginnings.some((beginning) => picture.subarray(0, 4).toString('hex').startsWith(beginning)))
      return `data:${typeOf(path)};base64,${picture.toString('base64')}`
  } catch {}
  throw new Error(`Failed to load image from path '${path}'`)
}

/** The first bytes of PNG, JPEG and ICO files. Electron reads no other icons. */
const beginnings = ['89504e47', 'ffd8ff', '00000100']

/** The address of the icon that a window is created with. Electron only warns when there is no picture in it. */
export function iconAddress(path = ''): string {
  try {
    return path && readIcon(path)
  } catch (error) {
    console.warn(error)
    return ''
  }
}
