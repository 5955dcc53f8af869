import { Byte, Encoder } from '@nuintun/qrcode'

/** A code that phones read off the screen, as a picture's address. `level` says how much of it may be covered, `scale` how large it is. */
export const drawQrCode = (said: object, { level, scale }: { level: 'L' | 'M'; scale: number }): string =>
  new Encoder({ level }).encode(new Byte(JSON.stringify(said))).toDataURL(scale)
