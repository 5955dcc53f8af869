import { Byte, Charset, Encoder } from '@nuintun/qrcode'
import { png } from '../school/png'

// Films in place of a classroom's camera, for machines without one. The browser plays such a film again and again.

const [WIDTH, HEIGHT] = [1280, 720]
const FRAMES_PER_SECOND = 5

/** Brightness, blueness and redness of a point, each from 0 to 255; 128 is neither blue nor red. */
export type Colour = [brightness: number, blue: number, red: number]
export type Scene = (x: number, y: number, second: number) => Colour

const grey = (brightness: number): Colour => [brightness, 128, 128]

/** A Y4M film of a scene. A scene that stands still needs no seconds. */
export function filmOf(scene: Scene, seconds = 1 / FRAMES_PER_SECOND): Buffer {
  const frames = Array.from({ length: Math.round(seconds * FRAMES_PER_SECOND) }, (_, index) => {
    const frame = Buffer.alloc(WIDTH * HEIGHT * 1.5)
    const colours = WIDTH * HEIGHT
    for (let y = 0; y < HEIGHT; y++) {
      for (let x = 0; x < WIDTH; x++) {
        const [brightness, blue, red] = scene(x, y, index / FRAMES_PER_SECOND)
        frame[y * WIDTH + x] = brightness
        // Four points share their colour.
        if (x % 2 || y % 2) continue
        const place = colours + ((y / 2) * WIDTH + x) / 2
        frame[place] = blue
        frame[place + colours / 4] = red
      }
    }
    return [Buffer.from('FRAME\n'), frame]
  })
  return Buffer.concat([Buffer.from(`YUV4MPEG2 W${WIDTH} H${HEIGHT} F${FRAMES_PER_SECOND}:1 Ip A1:1 C420mpeg2\n`), ...frames.flat()])
}

/** A sheet of paper with a QR code, flat under the document camera. */
export function sheetWithCode(text: string): Scene {
  const code = new Encoder({ level: 'M' }).encode(new Byte(text, Charset.UTF_8))
  const size = 480 / (code.size + 8)
  return (x, y) => {
    const [column, line] = [(x - 400) / size - 4, (y - 120) / size - 4].map(Math.floor) as [number, number]
    const isPaper = x > 250 && x < 1030
    const isCode = Math.min(column, line) >= 0 && Math.max(column, line) < code.size
    return grey(!isPaper ? 90 : isCode && code.get(column, line) ? 30 : 225)
  }
}

/** A class at its desks, three rows of pupils who do not quite sit still. */
export const classAtDesks: Scene = (x, y, second) => {
  const [column, row] = [Math.floor(x / 160), Math.floor((y - 120) / 200)]
  if (row < 0 || row > 2) return [180, 124, 130]
  const sway = 8 * Math.sin(second * Math.PI + column * 2 + row)
  const [across, down] = [x - column * 160 - 80 - sway, y - 120 - row * 200]
  if ((across / 28) ** 2 + ((down - 60) / 36) ** 2 < 1) return down < 45 ? grey(40) : [185, 110, 150]
  if (down > 95 && down < 160 && Math.abs(across) < 50) return column % 2 ? [110, 160, 110] : [130, 110, 170]
  return down >= 160 ? [140, 100, 145] : [180, 124, 130]
}

/** A picture with as many bytes as a phone's photo: most of it cannot be packed smaller. */
export function photoOf(width: number, height: number): Buffer {
  const random = () => (0x1000000 + Math.floor(Math.random() * 0x1000000)).toString(16).slice(1)
  return png(width, height, (x, y) => (y * width + x < 800_000 ? random() : 'ffffff'))
}
