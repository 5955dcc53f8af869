/*
 * Draws camera pictures in grey levels and checks that `findCodes` reads exactly the codes put
 * into them. `photograph` first lays out table, paper and writing, then stamps each code over
 * them, and last applies light and noise to the whole picture. The tests vary one or two
 * conditions at a time and leave the rest at the defaults.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Byte, Encoder } from '@nuintun/qrcode'
import { findCodes } from './find-codes'
import type { Greys } from './read-qr'

const [WIDTH, HEIGHT] = [1920, 1080]
/** So large a millimetre is while the camera sees a whole sheet. */
const MILLIMETRE = 3.5

interface Held {
  millimetres?: number
  turn?: number
  /** How far the paper rises at the code's edge. */
  bend?: number
  /**
   * Pixels between the samples averaged for a point: 2.5 spreads them from -5 to 5 in each
   * direction.
   */
  blur?: number
  light?: number
  /**
   * About the standard deviation in grey levels. At 7, `noiseOf` measures roughly 5.8, above
   * `NOISY`, so the picture is softened; at 4 it measures about 3.3 and stays as it is.
   */
  noise?: number
}

/** A sheet full of writing under a document camera, with a code in its corner, and others beside it. */
function photograph(
  texts: readonly string[],
  { millimetres = 20, turn = 0.1, bend = 0, blur = 0.6, light = 1, noise = 2 }: Held = {},
): Greys {
  // A fixed seed gives the same grain in each run, so a failure can be repeated.
  let seed = 7
  const random = () => {
    seed = (seed * 1103515245 + 12345) % 2 ** 31
    return seed / 2 ** 31
  }
  const isWritten = (x: number, y: number) => y % 24 < 12 && ((x >> 2) * 7919 + (y >> 2) * 104729) % 5 < 2
  const sheet = (x: number, y: number) => (x < 560 || x > 1300 ? 120 : x > 620 && x < 1060 && isWritten(x, y) ? 60 : 215)
  const data = Uint8Array.from({ length: WIDTH * HEIGHT }, (_, at) => sheet(at % WIDTH, Math.floor(at / WIDTH)))

  const size = millimetres * MILLIMETRE
  for (const [order, text] of texts.entries()) {
    const code = new Encoder({ level: 'M' }).encode(new Byte(text))
    const grey = (x: number, y: number) => {
      // Turns a pixel's offset back into the code's own axes, where the code reaches from -0.5 to
      // 0.5. A bend of 0.12 shifts the edge by 0.12 × 0.25 = 0.03 of the size, about 2 pixels at
      // 20 mm.
      const across = (Math.cos(turn) * x + Math.sin(turn) * y) / size
      const down = (Math.cos(turn) * y - Math.sin(turn) * x) / size + bend * across ** 2
      const [column, line] = [across, down].map((place) => Math.floor((place + 0.5) * code.size)) as [number, number]
      return Math.min(column, line) >= 0 && Math.max(column, line) < code.size && code.get(column, line) ? 40 : 215
    }
    const [middle, top] = [1180 + order * 250, 130 + order * 300]
    // Twice the code's width in all, so a turned code fits with paper around it. At 60 mm the
    // patch starts 80 rows above the picture; a typed array ignores writes at those negative
    // places.
    const far = Math.ceil(size)
    for (let y = -far; y < far; y++) {
      for (let x = -far; x < far; x++) {
        let sum = 0
        for (let sample = 0; sample < 25; sample++) sum += grey(x + ((sample % 5) - 2) * blur, y + (Math.floor(sample / 5) - 2) * blur)
        data[(top + y) * WIDTH + middle + x] = sum / 25
      }
    }
  }
  const grain = () => (random() + random() + random() + random() - 2) * 1.73 * noise
  // Clamped, because a `Uint8Array` would wrap 256 round to 0.
  return { data: data.map((bright) => Math.max(0, Math.min(255, bright * light + grain()))), width: WIDTH, height: HEIGHT }
}

test('a code of 20 mm is read with the whole sheet in view, however it lies and in whatever light', () => {
  const ways: Record<string, Held & { isThorough?: boolean }> = {
    straight: { turn: 0 },
    turned: { turn: 0.6 },
    'upside down': { turn: 3.2 },
    'in the evening': { light: 0.35, noise: 4 },
    'in a dim room': { light: 0.3, noise: 7 },
    'near and blurred': { millimetres: 60, blur: 2.5 },
    bent: { bend: 0.12, isThorough: true },
    blurred: { blur: 0.9, isThorough: true },
    'of 15 mm': { millimetres: 15, isThorough: true },
    'in the dark': { light: 0.3, noise: 9, isThorough: true },
  }
  for (const [way, { isThorough = false, ...held }] of Object.entries(ways)) {
    // Enough time for the slowest machine that runs the tests.
    assert.deepEqual(findCodes(photograph(['HW2222224RDPXE'], held), { isThorough, patienceMs: 60_000 }), ['HW2222224RDPXE'], way)
  }
})

test('a thorough search finds all codes in a picture, so that nobody’s sheet is taken for that of another', () => {
  const codes = ['HW2222224RDPXE', 'HW2222224RDPXF', 'https://books.example/3']
  // Sorted, as the order of finding does not matter; `codes` is already in that order.
  assert.deepEqual(findCodes(photograph(codes), { isThorough: true, patienceMs: 60_000 }).sort(), codes)
})
