/** A picture of a video as browsers give it, which the declarations do not have. */
export interface VideoPicture {
  /** Null where the picture lies in the graphics card. */
  format: string | null
  visibleRect: { width: number; height: number } | null
  allocationSize(): number
  copyTo(bytes: Uint8Array): Promise<{ offset: number; stride: number }[]>
  close(): void
}

/** How bright each point of a picture is: at `offset + y * stride + x * step + first`. */
export interface Brightness {
  bytes: Uint8Array
  offset: number
  stride: number
  step: number
  first: number
  width: number
  height: number
}

/**
 * The formats that can be read. A point has `step` bytes, of which the one at `first` is its brightness, or else its green, which
 * comes nearest to that.
 */
const FORMATS = [
  { formats: ['I420', 'I420A', 'I422', 'I444', 'NV12'], step: 1, first: 0 },
  { formats: ['RGBA', 'RGBX', 'BGRA', 'BGRX'], step: 4, first: 1 },
]

/**
 * Returns a function that reads a video's picture without drawing it, which would keep an old PC busy; undefined where it cannot be
 * read this way. The bytes are good until the next picture is read.
 */
export function createBrightnessReader() {
  let bytes = new Uint8Array()
  return async (picture: VideoPicture): Promise<Brightness | undefined> => {
    const points = FORMATS.find(({ formats }) => formats.includes(picture.format ?? ''))
    if (!picture.visibleRect || !points) return undefined
    if (bytes.length !== picture.allocationSize()) bytes = new Uint8Array(picture.allocationSize())
    const [plane] = await picture.copyTo(bytes)
    const { width, height } = picture.visibleRect
    return plane && { bytes, ...plane, ...points, width, height }
  }
}
