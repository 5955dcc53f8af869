import { Byte, Charset, Encoder } from '@nuintun/qrcode'
import type { Frame } from 'playwright-core'
import type { Room } from './room'

declare const stand: {
  lay(sheet: number, codes: number[][][]): number
  push(by: number): void
  light(grey: number, side: number): void
  dim(): void
  photo(): string
}

/** A code that has lost a corner, so that it cannot be read. */
interface Torn {
  torn: string
}

/** Gives the pages that collect papers a document camera of the test's own, on which `lay` puts sheets. Call before they are opened. */
export const playDocumentCamera = (room: Pick<Room, 'screen'>) => room.screen.context().addInitScript(playStand)

/**
 * Lays the sheet with this number under the camera, or takes all away for 0. The sheet may have a code, as pupils' homework has, and
 * that of another one may look out beside it. Answers when that was, by the page's clock.
 */
export const lay = (page: Frame, sheet: number, ...codes: (string | Torn)[]): Promise<number> =>
  page.evaluate(([next, all]) => stand.lay(next, all), [sheet, codes.map(modulesOf)] as const)

/** Somebody touches what lies there: it moves by so many pixels of 1,280. */
export const push = (page: Frame, by: number): Promise<void> => page.evaluate((pixels) => stand.push(pixels), by)

/** Switches a lamp on, which makes all brighter by so many grey levels, and one side by more. */
export const light = (page: Frame, grey: number, side = 0): Promise<void> =>
  page.evaluate(([by, bySide]) => stand.light(by, bySide), [grey, side] as const)

/** Darkens the classroom: a cheap camera adds grain to each of its pictures from then on. */
export const dim = (page: Frame): Promise<void> => page.evaluate(() => stand.dim())

/** Pulls out the camera. It can be opened again at once. */
export const unplug = (page: Frame): Promise<void> =>
  page.evaluate(() => {
    const stream = document.querySelector('video')?.srcObject as MediaStream
    for (const track of stream.getVideoTracks()) {
      track.stop()
      // Only a camera that goes by itself says so.
      track.dispatchEvent(new Event('ended'))
    }
  })

/** What lies there now, as a picture's file. */
export const photoOf = async (page: Frame): Promise<Buffer> =>
  Buffer.from((await page.evaluate(() => stand.photo())).split(',')[1] ?? '', 'base64')

/** The numbers of the sheets that photos show. */
export const sheetsOn = (page: Frame, photos: readonly string[]): Promise<number[]> =>
  page.evaluate(
    (all) =>
      Promise.all(
        all.map(async (photo) => {
          const bytes = Uint8Array.from(atob(photo), (character) => character.charCodeAt(0))
          const picture = await createImageBitmap(new Blob([bytes]))
          const drawing = new OffscreenCanvas(640, 360).getContext('2d') as OffscreenCanvasRenderingContext2D
          drawing.drawImage(picture, 0, 0, 640, 360)
          const isDark = (bit: number) => (drawing.getImageData(190 + bit * 24, 335, 1, 1).data[0] ?? 0) < 120
          return [0, 1, 2, 3, 4, 5].reduce((number, bit) => number + (isDark(bit) ? 2 ** bit : 0), 0)
        }),
      ),
    photos,
  )

function modulesOf(text: string | Torn): number[][] {
  const isTorn = typeof text !== 'string'
  const code = new Encoder({ level: 'M' }).encode(new Byte(isTorn ? text.torn : text, Charset.UTF_8))
  const places = [...Array(code.size).keys()]
  const isThere = (line: number, column: number) => !isTorn || Math.max(line, column) > 7
  return places.map((line) => places.map((column) => (isThere(line, column) && code.get(column, line) ? 1 : 0)))
}

/** Runs in every page. */
function playStand(): void {
  if (!/\/(ai-grading|homework)\.html$/.test(location.pathname)) return
  const canvas = Object.assign(document.createElement('canvas'), { width: 640, height: 360 })
  const drawing = canvas.getContext('2d') as CanvasRenderingContext2D
  // A sheet still lies there when the client comes back.
  let [sheet, codes]: [number, number[][][]] = JSON.parse(localStorage.stand ?? '[0, []]')
  let pushed = 0
  let lamp = [0, 0]
  let grain: HTMLCanvasElement | undefined
  const draw = () => {
    drawStand()
    if (!grain) return
    drawing.setTransform(1, 0, 0, 1, 0, 0)
    drawing.globalCompositeOperation = 'lighter'
    drawing.drawImage(grain, -Math.floor(Math.random() * 640), -Math.floor(Math.random() * 360))
    drawing.globalCompositeOperation = 'source-over'
  }
  const drawStand = () => {
    const fill = (colour: string, x: number, y: number, width: number, height: number) => {
      drawing.fillStyle = colour
      drawing.fillRect(x, y, width, height)
    }
    const [all = 0, side = 0] = lamp
    drawing.setTransform(1, 0, 0, 1, 0, 0)
    for (let x = 0; x < 640; x += 10) {
      const grey = 90 + all + (side * x) / 640
      fill(`rgb(${grey} ${grey} ${grey})`, x, 0, 10, 360)
    }
    if (!sheet) return
    drawing.setTransform(1, 0, 0, 1, pushed / 2, 0)
    fill('#e1e1e1', 160, 14, 310, 332)
    // All have the same worksheet, with answers of their own.
    for (let line = 0; line < 14; line++) {
      fill('#2d2d2d', 180, 36 + line * 21, 40 + ((line * 97) % 150), 12)
      if (line % 3 === 1) fill('#2d2d2d', 350 + ((line * 31 + sheet * 47) % 80), 38 + line * 21, 20, 8)
    }
    // Its number, and its code in the corner.
    for (let bit = 0; bit < 6; bit++) if (sheet & (2 ** bit)) fill('#2d2d2d', 182 + bit * 24, 328, 16, 14)
    for (const [order, code] of codes.entries()) {
      const size = Math.floor(140 / (code.length + 8))
      const left = 320 + order * 160
      fill('#e1e1e1', left, 18, 146, 146)
      for (const [row, modules] of code.entries())
        for (const [column, isDark] of modules.entries())
          if (isDark) fill('#2d2d2d', left + 2 + (column + 4) * size, 20 + (row + 4) * size, size, size)
    }
  }
  // A camera gives pictures whether anything moves or not.
  setInterval(draw, 200)
  draw()
  navigator.mediaDevices.getUserMedia = async () => canvas.captureStream()
  const lay = (next: number, all: number[][][]) => {
    sheet = next
    codes = all
    pushed = 0
    localStorage.stand = JSON.stringify([sheet, codes])
    draw()
    return performance.now()
  }
  const push = (by: number) => {
    pushed = by
  }
  const light = (grey: number, side: number) => {
    lamp = [grey, side]
  }
  const dim = () => {
    grain = Object.assign(document.createElement('canvas'), { width: 1280, height: 720 })
    const surface = grain.getContext('2d') as CanvasRenderingContext2D
    const pixels = surface.createImageData(1280, 720)
    for (let at = 0; at < pixels.data.length; at += 4) {
      pixels.data.fill(Math.random() * 24, at, at + 3)
      pixels.data[at + 3] = 255
    }
    surface.putImageData(pixels, 0, 0)
  }
  Object.assign(window, { stand: { lay, push, light, dim, photo: () => canvas.toDataURL('image/png') } })
}
