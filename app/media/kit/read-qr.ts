import { type BitMatrix, binarize, Charset, Decoder, Detector, grayscale } from '@nuintun/qrcode'

/** How long to try all that looks like a code. A busy picture has many such places, and trying all of them may take seconds. */
const PATIENCE_MS = 150
/** How many places are tried at least, however slow the PC is. */
const LEAST_TRIES = 3

const decoder = new Decoder({
  decode(bytes, charset) {
    if (charset !== Charset.ISO_8859_1) return new TextDecoder(charset.label).decode(bytes)
    // Hardly any code names the encoding of its text.
    try {
      return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
    } catch {
      return new TextDecoder('gb18030').decode(bytes)
    }
  },
})

/** A picture in shades of grey, one byte for each point. */
export interface Greys {
  data: Uint8Array
  width: number
  height: number
}

export const greysOf = (picture: ImageData): Greys => ({ data: grayscale(picture), width: picture.width, height: picture.height })

/** The text of a QR code somewhere in a picture, however it lies; dark on light or light on dark. */
export const readQr = (picture: ImageData, patienceMs?: number): string | undefined => readQrs(greysOf(picture), patienceMs)[0]

/** The texts of all codes in a picture. Those light on dark count only where there is no other. */
export function readQrs({ data, width, height }: Greys, patienceMs = PATIENCE_MS): string[] {
  const bits = binarize(data, width, height)
  const end = performance.now() + patienceMs
  const read = () => {
    const texts: string[] = []
    const places = new Detector().detect(bits)
    let tries = 0
    let isRead = false
    for (let place = places.next(); !place.done && (tries++ < LEAST_TRIES || performance.now() < end); place = places.next(isRead)) {
      const text = decode(place.value.matrix)
      isRead = text !== undefined
      if (text !== undefined) texts.push(text)
    }
    return texts
  }
  const texts = read()
  if (texts.length) return texts
  bits.flip()
  return read()
}

function decode(matrix: BitMatrix): string | undefined {
  try {
    return decoder.decode(matrix).content
  } catch {
    // It only looked like a code.
    return undefined
  }
}
