// Tells what lies on the stand from small pictures of it, whatever the light and however even the table.

/**
 * A small copy of the camera's picture as grey levels from 0 to 255, four points wide for three high. Pictures that are compared
 * have the same length.
 */
export type Frame = ArrayLike<number>

// How uneven a picture is, in grey levels, is measured where it is most uneven: a sheet shows at its edges and its lines, and is
// as even as a table anywhere else.
/** The share of the points that count. */
const MOST_UNEVEN = 0.05
/** How uneven a picture may be and still be taken for the empty stand. Tables have up to 12, with any sheet on them 15 and more. */
const EVEN = 13
/** How uneven a sheet makes the stand at least: 10 and more, or 7 in half the light. A camera's noise and lamps stay below 5. */
const SHEET = 6
/** The same for the stand's full light. Where it is so dark that even this would not show, nobody can tell what lies there. */
const FAINT_SHEET = 8
/** A hand that lies there makes this share of the points uneven, with its arm. Most sheets make more so. */
const HAND = 0.08
/** How uneven most sheets make the points beside that share. Below a hand these stay under 4. */
const LARGE = 4
/** The same for a broad sleeve with its folds, under which these points stay below 2.2, and for sheets that are full of writing. */
const SLEEVE = 0.2
const FULL = 3
/** How many times a picture's noise it may have changed where nothing has moved. */
const NOISE = 1.2
/** By which share of them a lamp that flickers changes the edges and lines of a picture, beside its noise. */
const FLICKER = 0.1
/** By which share a stand with a pattern becomes more or less uneven when its camera is pushed. */
const AS_UNEVEN = 0.2
/** By which share of itself a line of the pattern may have changed and still be where it was. */
const UNCHANGED = 1 / 6
/** The share of the pattern that lies beside a sheet at least. After a push less is where it was. */
const KEPT = 0.25
/** Pictures are only so exact. */
const LEAST = 0.25
/** Below this share of the light a picture is none at all, as when a camera fails for a moment. */
const DARKEST = 0.1
/** From this grey on a camera shows all as white, as where a lamp is mirrored in a table. */
const DAZZLING = 230

/** How many times as bright a picture is as an earlier one at most of its points, whatever has come onto the others. */
function lightSince(before: Frame, frame: Frame): number {
  // One point in five says as much as all, and the order costs more than all else here.
  const ratios = new Float32Array(Math.floor(frame.length / 5))
  for (let at = 0; at < ratios.length; at++) ratios[at] = ((frame[at * 5] ?? 0) + 1) / ((before[at * 5] ?? 0) + 1)
  return ratios.sort()[ratios.length >> 1] ?? 1
}

/** By how much each point is brighter than an earlier picture would be in the light of this one. */
function changeSince(before: Frame, frame: Frame, light = lightSince(before, frame)): Frame {
  const change = new Float32Array(frame.length)
  for (let at = 0; at < change.length; at++) {
    const then = before[at] ?? 0
    const brighter = Math.min(DAZZLING, frame[at] ?? 0) - Math.min(DAZZLING, then * light)
    // How bright it was, nobody knows.
    change[at] = then >= DAZZLING ? Math.min(0, brighter) : brighter
  }
  return change
}

/**
 * How much each point differs from the middle between its neighbours. Light is even, or grows evenly from point to point, and so
 * counts for nothing. Nor do the points at the border.
 */
function bends(frame: Frame): Float32Array {
  const width = Math.round(Math.sqrt((frame.length * 4) / 3))
  const found = new Float32Array(frame.length)
  const bend = (at: number, step: number) => Math.abs((frame[at] ?? 0) - ((frame[at - step] ?? 0) + (frame[at + step] ?? 0)) / 2)
  for (let at = width; at < frame.length - width; at++) {
    const column = at % width
    if (column > 0 && column < width - 1) found[at] = Math.max(bend(at, 1), bend(at, width))
  }
  return found
}

/** How much the most uneven points differ from their neighbours, beside the given share of even more uneven ones. */
function unevenness(frame: Frame, beside = 0): number {
  // How many points there are of each unevenness, in quarters of a grey level. To sort them all would take most of the time.
  const counts = new Uint32Array(1024)
  for (const bend of bends(frame)) {
    const level = Math.min(1023, Math.round(bend * 4))
    counts[level] = (counts[level] ?? 0) + 1
  }
  const [first, most] = [frame.length * beside, frame.length * MOST_UNEVEN]
  let sum = 0
  for (let level = 1023, seen = 0; level > 0 && seen < first + most; level--) {
    const next = seen + (counts[level] ?? 0)
    sum += level * Math.max(0, Math.min(next, first + most) - Math.max(seen, first))
    seen = next
  }
  return sum / most / 4
}

/** Whether a picture shows the same as an earlier one, in whatever light. Sometimes it is too dark to tell. */
export function compare(before: Frame, frame: Frame): 'same' | 'other' | 'too dark' {
  if (frame.length !== before.length) return 'other'
  const light = lightSince(before, frame)
  const change = unevenness(changeSince(before, frame, light))
  if (change >= SHEET) return 'other'
  return light > DARKEST && change < FAINT_SHEET * light ? 'same' : 'too dark'
}

/** How much of the stand edges and lines cover now: as much as only a sheet that is full of writing does, or no more than a hand. */
export function extentOn(stand: Frame, frame: Frame): 'full' | 'large' | 'small' {
  const change = changeSince(stand, frame)
  if (unevenness(change, SLEEVE) >= FULL) return 'full'
  return unevenness(change, HAND) >= LARGE ? 'large' : 'small'
}

/** How much of a picture has changed, in whatever light: no more than the camera's noise where nothing has moved. */
export const difference = (before: Frame, frame: Frame) => unevenness(changeSince(before, frame))

/**
 * Whether only the light has changed between two pictures in a row. A lamp that flickers draws stripes, and an exposure that sways
 * changes the whole picture: by far more than a hand would, but evenly.
 */
export const differsByLight = (before: Frame, frame: Frame) => difference(before, frame) < SHEET + FLICKER * unevenness(before)

/**
 * Whether something has moved a little since it seemed to lie still, as an arm does that somebody holds there. `noise` is the least
 * difference between two pictures in a row.
 */
export function hasDrifted(settled: Frame, frame: Frame, noise: number): boolean {
  const change = difference(settled, frame)
  return change >= SHEET || change > NOISE * noise + LEAST
}

/**
 * Whether a picture may show the empty stand: it is as even as the stand was before, as when somebody has pushed the camera, or
 * far more even, as when a sheet had been taken for the stand.
 */
export function mayBeStand(frame: Frame, stand: Frame | undefined): boolean {
  if (!stand) return unevenness(frame) < EVEN
  const before = unevenness(stand)
  const most = before < EVEN ? before * 1.2 + 1 : Math.max(before * 0.4, EVEN)
  return unevenness(frame) < most * Math.min(1, lightSince(stand, frame))
}

/**
 * Whether a picture may show a stand with a pattern after a push to the camera: it is about as uneven, and little of the pattern is
 * where it was. Beside a sheet much of it is.
 */
export function mayBePushed(frame: Frame, stand: Frame): boolean {
  const before = unevenness(stand)
  const light = lightSince(stand, frame)
  if (before < EVEN || Math.abs(unevenness(frame) / (before * light) - 1) > AS_UNEVEN) return false
  const [pattern, change] = [bends(stand), bends(changeSince(stand, frame, light))]
  let [all, kept] = [0, 0]
  for (const [at, bend] of pattern.entries()) {
    if (bend < before / 2) continue
    all += 1
    if ((change[at] ?? 0) < bend * light * UNCHANGED) kept += 1
  }
  return kept < all * KEPT
}

/**
 * The empty stand as its last pictures show it on average, without their noise, wherever the sun has moved to since. It stays as
 * light as it was learnt, since that tells when it is too dark.
 */
export function followStand(stand: Frame, frame: Frame): Frame {
  const light = lightSince(stand, frame)
  const next = new Float32Array(stand.length)
  for (let at = 0; at < next.length; at++) next[at] = ((stand[at] ?? 0) * 4 + (frame[at] ?? 0) / light) / 5
  return next
}
