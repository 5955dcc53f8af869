import { refuse } from '../../../desktop/shared/outcome'
import { surface } from '../../../page-kit/redraw'
import { createGlance, type Glance } from './glance'
import { blankPhoto } from './photo'

// What the document camera shows: as large as photos are, and as small as it takes to see what happens there.

const WIDEST = 1600

export interface Size {
  width: number
  height: number
}
export const SMALL: Size = { width: 48, height: 36 }
const LARGEST_SMALL: Size = { width: 64, height: 48 }

let glance: Glance | undefined

/** Call with each camera that has opened, and without any once it is closed. */
export function glanceAt(stream: MediaStream | undefined): void {
  glance?.close()
  glance = stream && createGlance(stream)
}

export function shownVideo(): HTMLVideoElement | null {
  const shown = document.querySelector<HTMLVideoElement>('.camera-picture')
  return shown && shown.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA && shown.videoWidth > 0 ? shown : null
}

export function photograph(shown: HTMLVideoElement, reused?: ReturnType<typeof blankPhoto>): OffscreenCanvas {
  const scale = Math.min(1, WIDEST / shown.videoWidth)
  const size = { width: Math.round(shown.videoWidth * scale), height: Math.round(shown.videoHeight * scale) }
  const { canvas, context } = reused ?? blankPhoto(size)
  if (canvas.width !== size.width || canvas.height !== size.height) Object.assign(canvas, size)
  context.drawImage(shown, 0, 0, size.width, size.height)
  return canvas
}

/** The picture as it is now. */
export const photographNow = () => photograph(shownVideo() ?? refuse('摄像头尚未准备好'))

const smallSurface = surface(LARGEST_SMALL, { willReadFrequently: true })

export function greys(picture: CanvasImageSource, { width, height }: Size): Uint8Array {
  const { context } = smallSurface
  context.drawImage(picture, 0, 0, width, height)
  const { data } = context.getImageData(0, 0, width, height)
  return Uint8Array.from(
    { length: width * height },
    (_, at) => ((data[at * 4] ?? 0) + (data[at * 4 + 1] ?? 0) + (data[at * 4 + 2] ?? 0)) / 3,
  )
}

/** Enough to see whether anything moves. */
export const glimpse = async (shown: HTMLVideoElement, size: Size) => (await glance?.look(size)) ?? greys(shown, size)
