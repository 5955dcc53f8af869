import { open } from 'node:fs/promises'

/** A program describes itself near its beginning, before all that an installer brings along. */
const SEARCHED_BYTES = 4 * 2 ** 20
const HEADING = Buffer.from('VS_VERSION_INFO', 'utf16le')
const MARK = Buffer.from([0xbd, 0x04, 0xef, 0xfe])
/** Where after the mark the product's version stands, its first number first. */
const NUMBERS = [18, 16, 22, 20]

/** The version that a Windows program gives for its product; undefined when it gives none. */
export async function readProgramVersion(path: string): Promise<string | undefined> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(SEARCHED_BYTES) })
    const start = buffer.subarray(0, bytesRead).indexOf(HEADING)
    const mark = start < 0 ? -1 : buffer.indexOf(MARK, start)
    const numbers = mark < 0 ? [] : NUMBERS.map((at) => buffer.readUInt16LE(mark + at))
    return numbers.some(Boolean) ? numbers.join('.') : undefined
  } finally {
    await file.close()
  }
}
