import type { Frame } from 'playwright-core'
import type { Room } from './room'

declare const stand: { lay(sheet: number): number }

/**
 * Gives the page that grades papers a document camera of the test's own, on which sheets lie when they are told to: by their
 * numbers, and 0 for none. Before the page is opened.
 */
export const playDocumentCamera = (room: Pick<Room, 'screen'>) => room.screen.context().addInitScript(playStand)

export const lay = (page: Frame, sheet: number): Promise<number> => page.evaluate((next) => stand.lay(next), sheet)

/** Runs in every page. */
function playStand(): void {
  if (!location.pathname.endsWith('/ai-grading.html')) return
  const canvas = Object.assign(document.createElement('canvas'), { width: 640, height: 360 })
  const drawing = canvas.getContext('2d') as CanvasRenderingContext2D
  let sheet = 0
  const draw = () => {
    const fill = (colour: string, x: number, y: number, width: number, height: number) => {
      drawing.fillStyle = colour
      drawing.fillRect(x, y, width, height)
    }
    fill('#5a5a5a', 0, 0, 640, 360)
    if (!sheet) return
    fill('#e1e1e1', 160, 14, 310, 332)
    for (let line = 0; line < 14; line++) fill('#2d2d2d', 180, 36 + line * 21, 40 + ((line * 97 + sheet * 131) % 230), 12)
  }
  // A camera gives pictures whether anything moves or not.
  setInterval(draw, 200)
  draw()
  navigator.mediaDevices.getUserMedia = async () => canvas.captureStream()
  const lay = (next: number) => {
    sheet = next
    draw()
    return performance.now()
  }
  Object.assign(window, { stand: { lay } })
}
