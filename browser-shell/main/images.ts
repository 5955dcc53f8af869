import { readFileSync } from 'node:fs'
import { extname } from 'node:path'
import type * as Electron from 'electron'
import { type Offered, refuseUnknown } from './offered'

/** A picture for icons. The browser draws it at the size that fits, so it is never scaled here. */
class Picture implements Offered<Picture, Electron.NativeImage, 'resize'> {
  constructor(readonly address: string) {}
  isEmpty() {
    return this.address === ''
  }
  toDataURL() {
    return this.address
  }
  resize(_size: Electron.ResizeOptions): Picture {
    return this
  }
}

const picture = (address: string) => refuseUnknown('NativeImage', new Picture(address))

export const nativeImage = refuseUnknown('nativeImage', {
  createEmpty: () => picture(''),
  createFromDataURL: (address: string) => picture(address),
  createFromBuffer: (buffer: Buffer) => picture(`data:image/png;base64,${buffer.toString('base64')}`),
  createFromPath: (path: string) => picture(iconAddress(path)),
})

/** An unreadable file gives an empty picture, as in Electron. */
export function iconAddress(icon: string | Electron.NativeImage | undefined): string {
  if (!icon) return ''
  if (typeof icon !== 'string') return icon.toDataURL()
  const kind = { '.ico': 'x-icon', '.jpg': 'jpeg', '.svg': 'svg+xml' }[extname(icon).toLowerCase()] ?? 'png'
  try {
    return `data:image/${kind};base64,${readFileSync(icon, 'base64')}`
  } catch {
    return ''
  }
}
