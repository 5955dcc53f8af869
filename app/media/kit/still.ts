import { assign } from '../../desktop/shared/assign'
import { surface } from '../../page-kit/redraw'
import { type Brightness, createBrightnessReader, type VideoPicture } from './brightness'
import { type Greys, greysOf } from './read-qr'

/** A picture that stays as it is while its camera goes on. */
export interface Still {
  picture: ImageBitmap | (ImageBitmap & VideoPicture)
  width: number
  height: number
}

// The browser of classroom PCs has it, the declarations do not. Its size has other names than a bitmap's.
declare const VideoFrame: new (shown: HTMLVideoElement) => ImageBitmap & VideoPicture

/** Searching a larger picture would take longer, and find hardly more. */
const WIDEST = 1920

/**
 * Lets `use` work with what a video shows now; undefined where it shows nothing, as when its camera has closed. To take the picture
 * costs nothing, whereas drawing it takes an old PC 50 ms and more.
 */
export async function withStill<Result>(shown: HTMLVideoElement, use: (still: Still) => Promise<Result>): Promise<Result | undefined> {
  // A video that has another camera and does not play yet says that it has a picture, and gives none.
  if (shown.paused || shown.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return undefined
  const picture = new VideoFrame(shown)
  try {
    return await use({ picture, width: shown.videoWidth, height: shown.videoHeight })
  } finally {
    picture.close()
  }
}

/** Returns a function that makes pictures grey. Only those that cannot be read as they are have to be drawn. */
export function createGreying() {
  const read = createBrightnessReader()
  const { canvas, context } = surface({ width: 1, height: 1 }, { willReadFrequently: true })
  return async ({ picture, width, height }: Still): Promise<Greys> => {
    const brightness = 'copyTo' in picture && width <= WIDEST ? await read(picture) : undefined
    if (brightness) return greysIn(brightness)
    const scale = Math.min(1, WIDEST / width)
    const size = { width: Math.round(width * scale), height: Math.round(height * scale) }
    if (canvas.width !== size.width || canvas.height !== size.height) assign(canvas, size)
    context.drawImage(picture, 0, 0, size.width, size.height)
    return greysOf(context.getImageData(0, 0, size.width, size.height))
  }
}

function greysIn({ bytes, offset, stride, step, first, width, height }: Brightness): Greys {
  const data = new Uint8Array(width * height)
  for (let line = 0; line < height; line++) {
    const from = offset + line * stride + first
    if (step === 1) data.set(bytes.subarray(from, from + width), line * width)
    else for (let column = 0; column < width; column++) data[line * width + column] = bytes[from + column * step] ?? 0
  }
  return { data, width, height }
}
