// When a paper under the camera is to be photographed. A frame is a small copy of the picture as grey levels from 0 to 255,
// always of the same length. Who looks hands in one frame after another.

export type Frame = ArrayLike<number>

/** Grey levels by which a lamp may change the stand. What is brighter than that has to be as even as light. */
const MOST_LIGHT = 40
/** How far a point has to be from the empty stand to count as covered. */
const CHANGED_POINT = 18
/** Of its points, by which a photo of the same paper may differ. */
const SAME_PAPER = 0.015

/** How much two frames differ at each point; without an earlier one of the same size it moves without limit. */
export function movement(frame: Frame, before: Frame | undefined, shift = 0): number {
  if (!before || before.length !== frame.length) return Number.POSITIVE_INFINITY
  let sum = 0
  for (let at = 0; at < frame.length; at++) sum += Math.abs((frame[at] ?? 0) - (before[at] ?? 0) - shift)
  return sum / frame.length
}

/** By how much a frame is brighter than the one before, as after a cloud or a change of the exposure. */
function brightening(frame: Frame, before: Frame | undefined, most: number): number {
  if (!most || before?.length !== frame.length) return 0
  let sum = 0
  for (let at = 0; at < frame.length; at++) sum += (frame[at] ?? 0) - (before[at] ?? 0)
  return Math.min(most, Math.max(-most, sum / frame.length))
}

/** By how much the light has changed: it changes all of a picture, and a paper the rest of it. */
function lightBetween(frame: Frame, before: Frame): number {
  const changes = Int16Array.from(frame, (grey, at) => grey - (before[at] ?? 0)).sort()
  return changes[changes.length >> 1] ?? 0
}

/** For papers with a code on them: each is due once its code has lain still, and again only after it was away. */
export function createCaptureGate({ stableFrames = 4, clearFrames = 5, threshold = 3 } = {}) {
  const initial = { before: undefined as Frame | undefined, still: 0, absent: 0, taken: '', candidate: '' }
  let state = { ...initial }
  return {
    reset(): void {
      state = { ...initial }
    },
    /** The photo has not become one: it is due again. */
    again(): void {
      state.taken = ''
    },
    /** `code` is empty while none is seen. True when the photo is due. */
    sample(frame: Frame, code: string): boolean {
      const moved = movement(frame, state.before)
      state.before = frame
      if (!code) {
        state.still = 0
        state.candidate = ''
        if (++state.absent >= clearFrames) state.taken = ''
        return false
      }
      state.absent = 0
      if (code === state.taken) return false
      if (code !== state.candidate) Object.assign(state, { candidate: code, still: 0 })
      state.still = moved < threshold ? state.still + 1 : 0
      if (state.still < stableFrames) return false
      Object.assign(state, { taken: code, still: 0 })
      return true
    },
  }
}

/**
 * - `calibrating`: the empty stand is not known yet; it is learnt once papers are collected.
 * - `clearing`: it is empty again, but only just.
 * - `preview`: something lies there, and nobody collects.
 * - `remove`: the last paper still lies there.
 * - `unclear`: something lies there of which nobody knows whose it is, or whether it was photographed.
 * - `ready`: the photo is due now.
 */
export type PageGateState = 'calibrating' | 'empty' | 'clearing' | 'preview' | 'remove' | 'unclear' | 'moving' | 'stabilizing' | 'ready'

export interface PageGateOptions {
  /** Frames without much movement that it takes to learn the stand, and for a photo. */
  stableFrames?: number
  /** Empty frames after which the next photo may be due. */
  clearFrames?: number
  /** Movement below which a frame counts as still. */
  threshold?: number
  /** From there on the stillness begins anew. */
  motionResetThreshold?: number
  /** A change of the whole picture's brightness that is no movement. */
  exposureTolerance?: number
  /** From the empty stand, at each point. */
  minChange?: number
  /** Of all points, those that something covers; 0 leaves them uncounted. */
  minChangedFraction?: number
}

/** For papers without a code: it knows the empty stand, whatever the light does, and waits for whatever lies still on it. */
export function createPageCaptureGate({
  stableFrames = 4,
  clearFrames = 3,
  threshold = 3,
  motionResetThreshold = threshold,
  exposureTolerance = 0,
  minChange = 12,
  minChangedFraction = 0,
}: PageGateOptions = {}) {
  const initial = {
    empty: undefined as Frame | undefined,
    before: undefined as Frame | undefined,
    /** Frames for which nothing has moved at all. */
    calm: 0,
    still: 0,
    clear: 0,
    /** Why nothing is due before the stand was empty. */
    waits: undefined as 'remove' | 'unclear' | undefined,
    /** What was photographed last. */
    taken: undefined as Frame | undefined,
  }
  let state = { ...initial }

  function isEmpty(frame: Frame, empty: Frame): boolean {
    if (frame.length !== empty.length) return false
    const light = lightBetween(frame, empty)
    if (movement(frame, empty, light) >= (Math.abs(light) > MOST_LIGHT ? minChange / 3 : minChange)) return false
    if (!minChangedFraction) return true
    let changed = 0
    for (let at = 0; at < frame.length; at++) if (Math.abs((frame[at] ?? 0) - (empty[at] ?? 0) - light) >= CHANGED_POINT) changed++
    return changed / frame.length < minChangedFraction
  }

  /** A quick class lays the next sheet down before the stand was ever empty: that one is not said to be photographed. */
  function isTaken(frame: Frame | undefined): boolean {
    const { taken, waits } = state
    return waits === 'remove' && !!frame && !!taken && movement(frame, taken, lightBetween(frame, taken)) < threshold
  }

  function next(frame: Frame, isPreview: boolean): PageGateState {
    const moved = movement(frame, state.before, brightening(frame, state.before, exposureTolerance))
    state.before = frame
    state.calm = moved < threshold ? state.calm + 1 : 0
    if (!state.empty) {
      if (isPreview || state.calm < stableFrames) return 'calibrating'
      state.empty = frame
      return 'empty'
    }
    if (isEmpty(frame, state.empty)) {
      state.still = 0
      if (++state.clear >= clearFrames) state.waits = undefined
      return state.waits ? 'clearing' : 'empty'
    }
    state.clear = 0
    if (isPreview) return 'preview'
    state.taken ??= frame
    if (state.waits) return isTaken(frame) ? 'remove' : 'unclear'
    if (moved >= motionResetThreshold) {
      state.still = 0
      return 'moving'
    }
    state.still = moved < threshold ? state.still + 1 : Math.max(0, state.still - 1)
    if (state.still < stableFrames) return 'stabilizing'
    Object.assign(state, { waits: 'remove', taken: frame, still: 0 })
    return 'ready'
  }

  const wait = (waits: typeof state.waits) => Object.assign(state, { waits, still: 0, clear: 0 })

  return {
    /** Forgets the empty stand too. */
    reset(): void {
      state = { ...initial }
    },
    knowsStand: () => state.empty !== undefined,
    /** What lies there now is the empty stand; where something moves, what lies there once it is still. */
    learn(): void {
      const { before, calm, clear, empty } = state
      state = { ...initial, before, empty: calm >= stableFrames ? before : clear ? empty : undefined }
    },
    /** Call after a photo by hand: the next one is due only once this sheet was taken away. */
    hold(): void {
      state.taken = state.clear ? undefined : state.before
      wait('remove')
    },
    /** What lay there last was photographed already. */
    isTaken: () => isTaken(state.before),
    /** What lies there was not seen coming, or was laid there for somebody else: it has to be taken away too. */
    distrust: () => void Object.assign(wait('unclear'), { calm: 0 }),
    /** The photo has not become one: what lies there is due again. */
    again: () => void wait(undefined),
    /** With `preview` the stand is watched, but nothing is due. */
    sample(frame: Frame, { preview = false } = {}): { capture: boolean; state: PageGateState } {
      const now = next(frame, preview)
      return { capture: now === 'ready', state: now }
    },
  }
}

/** Where a frame is brighter than it is on the whole: the same for one paper, whatever the light does. */
export function fingerprint(frame: Frame): Uint8Array {
  const values = Array.from(frame)
  const mean = values.reduce((sum, value) => sum + value, 0) / values.length
  return Uint8Array.from(values, (value) => (value > mean ? 1 : 0))
}

/** Whether two fingerprints are those of one paper. */
export function similarFingerprint(one: Uint8Array | undefined, other: Uint8Array | undefined): boolean {
  if (!one?.length || one.length !== other?.length) return false
  return one.filter((bit, at) => bit !== other[at]).length / one.length < SAME_PAPER
}
