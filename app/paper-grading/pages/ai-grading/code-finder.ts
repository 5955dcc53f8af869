import { readQr } from '../../../media/kit/read-qr'
import { surface } from '../../../page-kit/redraw'

/** The size of the parts in which a photo is searched: small enough that nobody notices the search, large enough for most codes. */
const PART = { width: 520, height: 420 }
/** The width to which the whole photo is made smaller, to find codes that are too large for a part. */
const WHOLE_WIDTH = 640
const PATIENCE_MS = 40

type Area = { x: number; y: number; width: number; height: number }

/** Where the parts begin that cover a length, each reaching well into the next. */
function starts(length: number, part: number): number[] {
  const count = Math.max(1, Math.ceil((length * 1.25) / part))
  return Array.from({ length: count }, (_, at) => (count > 1 ? Math.round((at * (length - part)) / (count - 1)) : 0))
}

/** Looks for codes in photos without keeping the page waiting: part by part, and first where the last one was. */
export function createCodeFinder() {
  const { context } = surface({ width: WHOLE_WIDTH, height: WHOLE_WIDTH }, { willReadFrequently: true })
  let lastPlace = 0

  /** A code of `strangers` counts only where there is no other: many workbooks bear their publisher's. */
  return async (photo: OffscreenCanvas, strangers: ReadonlySet<string>): Promise<string> => {
    let strange = ''
    const { width, height } = photo
    const size = { width: Math.min(PART.width, width), height: Math.min(PART.height, height) }
    const parts: Area[] = starts(height, size.height).flatMap((y) => starts(width, size.width).map((x) => ({ x, y, ...size })))
    const areas = [{ x: 0, y: 0, width, height }, ...parts]
    const order = [lastPlace, ...areas.keys()].filter((place, at, all) => place < areas.length && all.indexOf(place) === at)
    for (const place of order) {
      await new Promise((resolve) => setTimeout(resolve))
      const area = areas[place] as Area
      const scale = Math.min(1, WHOLE_WIDTH / area.width, WHOLE_WIDTH / area.height)
      const drawn = { width: Math.round(area.width * scale), height: Math.round(area.height * scale) }
      context.drawImage(photo, area.x, area.y, area.width, area.height, 0, 0, drawn.width, drawn.height)
      const text = readQr(context.getImageData(0, 0, drawn.width, drawn.height), PATIENCE_MS)
      if (text && strangers.has(text)) strange = text
      else if (text) {
        lastPlace = place
        return text
      }
    }
    return strange
  }
}
