/*
 * Tries `readQr` on camera frames that are computed, not photographed. `photograph` encodes a
 * text, paints the code into an RGBA frame as it is asked to lie, and the tests compare what is
 * read with what was written. The first test gives plenty of patience because it is about reading;
 * the second keeps the default patience because it is about time.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Byte, Charset, Encoder } from '@nuintun/qrcode'
import { readQr } from './read-qr'

const written = JSON.stringify({ code: '作业-0042', classId: 302, studentId: 100123 })

/** A camera's frame with the code on uneven paper: turned, held at a slant, and a little blurred. */
function photograph(text: string, { turn = 0, slant = 0, size = 240, light = 230, dark = 40, charset = Charset.UTF_8 } = {}): ImageData {
  const [width, height, border] = [1280, 720, 2]
  const code = new Encoder({ level: 'M' }).encode(new Byte(text, charset))
  const modules = code.size + 2 * border
  const data = new Uint8ClampedArray(width * height * 4).fill(255)
  // Works backwards from a point of the frame to the module seen there. With a slant of 0.2 and a
  // size of 240, a point 120 below the centre has distance 1.1, so the code is 10% wider there.
  const shade = (x: number, y: number) => {
    const across = Math.cos(turn) * x + Math.sin(turn) * y
    const down = Math.cos(turn) * y - Math.sin(turn) * x
    const distance = 1 + (slant * down) / size
    const column = Math.floor((across / distance / size + 0.5) * modules)
    const line = Math.floor((down / distance / size + 0.5) * modules)
    if (Math.min(column, line) < 0 || Math.max(column, line) >= modules) return 150 + 40 * Math.sin(x / 50)
    const inside = Math.min(column, line) >= border && Math.max(column, line) < modules - border
    return inside && code.get(column - border, line - border) ? dark : light
  }
  for (let pixel = 0; pixel < width * height; pixel++) {
    const x = (pixel % width) - 500
    const y = Math.floor(pixel / width) - 350
    // Two samples 0.7 apart blur the edges. The fill ends before the fourth byte, so alpha stays
    // 255.
    data.fill((shade(x, y) + shade(x + 0.7, y + 0.7)) / 2, pixel * 4, pixel * 4 + 3)
  }
  return { data, width, height, colorSpace: 'srgb' }
}

test('a code is read however it lies in front of the camera', () => {
  // Enough time for the slowest machine that runs the tests.
  const read = (picture: ImageData) => readQr(picture, 60_000)
  const ways = {
    straight: {},
    turned: { turn: 0.5 },
    'upside down': { turn: 3 },
    slanted: { slant: 0.2 },
    'slanted more': { slant: 0.4, turn: 0.3 },
  }
  for (const [way, held] of Object.entries(ways)) assert.equal(read(photograph(written, held)), written, way)
  // Most codes are written like this: with the bytes of their text, but without the name of its encoding.
  const bytes = String.fromCharCode(...new TextEncoder().encode(written))
  // Each UTF-8 byte went in as one character, so this passes only if the decoder tries UTF-8
  // before it believes ISO 8859-1.
  assert.equal(read(photograph(bytes, { charset: Charset.ISO_8859_1 })), written)
  assert.equal(read(photograph(written, { light: 160, dark: 110 })), written, 'pale')
  // Found only in the second pass, after the bits are flipped.
  assert.equal(read(photograph(written, { light: 40, dark: 230 })), written, 'light on dark')
})

test('a picture without a code has no text, and does not keep the page waiting', () => {
  const noise = photograph('-')
  for (let place = 0; place < noise.data.length; place++) if (place % 4 < 3) noise.data[place] = (place * 7919) % 251
  const start = process.cpuUsage()
  assert.equal(readQr(noise), undefined)
  // Microseconds of the process's own computing, so waiting for a busy machine does not count.
  assert.ok(process.cpuUsage(start).user < 2e6)
  assert.equal(readQr(photograph('-', { size: 1 })), undefined)
})
