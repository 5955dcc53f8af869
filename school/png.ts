import { deflateSync } from 'node:zlib'

/** A picture whose pixels have colours such as `0f7b5f`. */
export function png(width: number, height: number, colourAt: (x: number, y: number) => string): Buffer {
  const colours = new Map<string, Buffer>()
  const bytesOf = (colour: string) => {
    const known = colours.get(colour) ?? Buffer.from(colour, 'hex')
    colours.set(colour, known)
    return known
  }
  const rows = Array.from({ length: height }, (_, y) =>
    Buffer.concat([Buffer.from([0]), ...Array.from({ length: width }, (_, x) => bytesOf(colourAt(x, y)))]),
  )
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  header.set([8, 2], 8)
  const chunk = (name: string, data: Uint8Array) => {
    const content = Buffer.concat([Buffer.from(name), data])
    return Buffer.concat([uint32(data.length, true), content, uint32(checksum(content), true)])
  }
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(Buffer.concat(rows))),
    chunk('IEND', Buffer.alloc(0)),
  ])
}

export function checksum(bytes: Uint8Array) {
  let sum = ~0
  for (const byte of bytes) {
    sum ^= byte
    for (let bit = 0; bit < 8; bit++) sum = (sum >>> 1) ^ (sum & 1 ? 0xedb88320 : 0)
  }
  return ~sum >>> 0
}

export function uint32(value: number, bigEndian = false) {
  const bytes = Buffer.alloc(4)
  if (bigEndian) bytes.writeUInt32BE(value)
  else bytes.writeUInt32LE(value)
  return bytes
}

export function uint16(value: number) {
  const bytes = Buffer.alloc(2)
  bytes.writeUInt16LE(value)
  return bytes
}
