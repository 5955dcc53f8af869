import { type Brightness, createBrightnessReader, type VideoPicture } from '../../../media/kit/brightness'
import { closeStream } from '../../../media/kit/close-stream'

// The camera's frames as they come. Drawing each on a canvas, only to see whether anything has changed, would keep an old
// PC busy all the time.

// The browser of classroom PCs has it, the declarations do not.
declare const MediaStreamTrackProcessor: new (from: {
  track: MediaStreamTrack
  maxBufferSize: number
}) => { readable: ReadableStream<VideoPicture> }

/**
 * So many points in each direction make up one point of the small picture. With fewer, a camera's noise in a dim room looks like
 * a sheet.
 */
export const TAPS = 8

/** Looks at a camera's newest frame as a small picture in grey; undefined where it cannot be read this way. */
export function createGlance(stream: MediaStream) {
  const own = new MediaStream(stream.getVideoTracks().map((track) => track.clone()))
  const [track] = own.getVideoTracks()
  const reader =
    track && 'MediaStreamTrackProcessor' in globalThis
      ? new MediaStreamTrackProcessor({ track, maxBufferSize: 1 }).readable.getReader()
      : undefined
  const read = createBrightnessReader()

  return {
    async look(size: { width: number; height: number }): Promise<Uint8Array | undefined> {
      const { value: frame } = (await reader?.read()) ?? {}
      if (!frame) return undefined
      try {
        const brightness = await read(frame)
        return brightness && shrink(brightness, size)
      } finally {
        frame.close()
      }
    },
    close(): void {
      reader?.cancel().catch(() => {})
      closeStream(own)
    },
  }
}

export type Glance = ReturnType<typeof createGlance>

export function shrink(
  { bytes, ...from }: Omit<Brightness, 'bytes'> & { bytes: ArrayLike<number> },
  { width, height }: { width: number; height: number },
): Uint8Array {
  const [across, down] = [from.width / (width * TAPS), from.height / (height * TAPS)]
  return Uint8Array.from({ length: width * height }, (_, at) => {
    const [left, top] = [(at % width) * TAPS, Math.floor(at / width) * TAPS]
    let sum = 0
    for (let tap = 0; tap < TAPS * TAPS; tap++) {
      const x = Math.floor((left + (tap % TAPS) + 0.5) * across)
      const y = Math.floor((top + Math.floor(tap / TAPS) + 0.5) * down)
      sum += bytes[from.offset + y * from.stride + x * from.step + from.first] ?? 0
    }
    return sum / (TAPS * TAPS)
  })
}
