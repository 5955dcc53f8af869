import { binarize, Charset, Decoder, Detector, grayscale } from '@nuintun/qrcode'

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

/** The text of a QR code somewhere in a picture, however it lies; dark on light or light on dark. */
export function readQr(picture: ImageData, patienceMs = PATIENCE_MS): string | undefined {
  const bits = binarize(grayscale(picture), picture.width, picture.height)
  const end = performance.now() + patienceMs
  const read = () => {
    const places = new Detector().detect(bits)
    let tries = 0
    for (let place = places.next(); !place.done && (tries++ < LEAST_TRIES || performance.now() < end); place = places.next(false)) {
      try {
        return decoder.decode(place.value.matrix).content
      } catch {
        // The pattern only looked like a code.
      }
    }
    return undefined
  }
  const text = read()
  if (text !== undefined) return text
  bits.flip()
  return read()
}
