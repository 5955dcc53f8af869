import { type Greys, readQrs } from './read-qr'

/** From this noise on, in grey levels, a picture is softened. In the noise of a dark room all looks like a code, and none is read. */
const NOISY = 4.5
/** Only each so many points are asked for the noise. */
const NOISE_STEP = 97

/**
 * The texts of all codes in a camera's picture. A thorough search also reads those that are very small, blurred or bent, but takes
 * three times as long.
 */
export function findCodes(
  picture: Greys,
  { isThorough = false, patienceMs }: { isThorough?: boolean; patienceMs?: number } = {},
): string[] {
  const clear = noiseOf(picture) < NOISY ? picture : softened(picture)
  // Codes that are near and blurred are read once they are small.
  const views = isThorough ? [doubled(clear)] : [clear, aThird(picture)]
  return [...new Set(views.flatMap((view) => readQrs(view, patienceMs)))]
}

/** How much points differ from the middle between their neighbours, most of which lie on even paper or table. */
function noiseOf({ data }: Greys): number {
  const differences = new Float32Array(Math.floor(data.length / NOISE_STEP))
  for (let place = 0; place < differences.length; place++) {
    const at = place * NOISE_STEP + 1
    differences[place] = Math.abs((data[at] ?? 0) - ((data[at - 1] ?? 0) + (data[at + 1] ?? 0)) / 2)
  }
  return differences.sort()[differences.length >> 1] ?? 0
}

function aThird({ data, width, height }: Greys): Greys {
  const [across, down] = [Math.floor(width / 3), Math.floor(height / 3)]
  const small = new Uint8Array(across * down)
  for (let to = 0; to < small.length; to++) {
    const at = Math.floor(to / across) * 3 * width + (to % across) * 3
    let sum = 0
    for (const line of [at, at + width, at + 2 * width]) sum += (data[line] ?? 0) + (data[line + 1] ?? 0) + (data[line + 2] ?? 0)
    small[to] = sum / 9
  }
  return { data: small, width: across, height: down }
}

/** Twice as wide and high, with points in between. */
function doubled({ data, width, height }: Greys): Greys {
  const wide = width * 2
  const large = new Uint8Array(wide * height * 2)
  for (let at = 0; at < data.length; at++) {
    const own = data[at] ?? 0
    const right = data[at + 1] ?? own
    const below = data[at + width] ?? own
    const to = Math.floor(at / width) * 2 * wide + (at % width) * 2
    large[to] = own
    large[to + 1] = (own + right) / 2
    large[to + wide] = (own + below) / 2
    large[to + wide + 1] = (own + right + below + (data[at + width + 1] ?? own)) / 4
  }
  return { data: large, width: wide, height: height * 2 }
}

/** Each point with a part of its neighbours' grey. */
function softened({ data, width, height }: Greys): Greys {
  const blend = (from: Uint8Array, step: number) => {
    const to = new Uint8Array(from.length)
    for (let at = 0; at < from.length; at++) {
      const own = from[at] ?? 0
      to[at] = ((from[at - step] ?? own) + 2 * own + (from[at + step] ?? own)) / 4
    }
    return to
  }
  return { data: blend(blend(data, 1), width), width, height }
}
