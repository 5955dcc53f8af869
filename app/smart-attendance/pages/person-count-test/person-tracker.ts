/*
 * Gives people numbers that stay the same from one picture to the next. Each call compares the new
 * detections with the tracks of the call before: a detection that is like enough to a track
 * carries on its number, any other starts a new one. Tracks without a detection stay at their last
 * place for up to three pictures. The tracks live in the closure, so one tracker serves one run of
 * pictures, given in order.
 */
import type { PictureSize } from '../../../desktop/shared/pictures'
import type { Box, PersonDetection } from '../../shared/person-detection'

/** Somebody who is followed from picture to picture, also where one of them does not show them. */
export interface TrackedPerson extends PersonDetection {
  bbox: Box
  trackId: number
  /** How many pictures have not shown them since. */
  missed: number
}

/**
 * Without any overlap, a box of the same class needs more than half the nearness to reach this:
 * 0.5 * 0.28 + 0.08 = 0.22.
 */
const LEAST_SCORE = 0.22
const MOST_MISSED = 3

/** Follows people over short misses of the counting program. */
export function createPersonTracker() {
  let tracks: TrackedPerson[] = []
  let nextId = 1

  return (detections: readonly PersonDetection[], size: PictureSize): readonly TrackedPerson[] => {
    const diagonal = Math.max(1, Math.hypot(size.width, size.height))
    const matched = new Map<TrackedPerson, TrackedPerson>()
    const fresh: TrackedPerson[] = []
    for (const detection of detections) {
      const { bbox } = detection
      if (!bbox || area(bbox) <= 0) continue
      let best: TrackedPerson | undefined
      let bestScore = 0
      for (const track of tracks) {
        // A track can be taken only once per picture. Detections choose in their given order, so
        // an earlier one may take a track that suits a later one better.
        const score = matched.has(track) ? 0 : likeness(track, { ...detection, bbox }, diagonal)
        if (score >= LEAST_SCORE && score > bestScore) [best, bestScore] = [track, score]
      }
      if (best) {
        const old = best.bbox
        // Mostly the new place, with a little of the old one, so that boxes do not jitter.
        const smoothed = bbox.map((edge, index) => round(Number(old[index]) * 0.28 + edge * 0.72)) as unknown as Box
        matched.set(best, { ...detection, bbox: smoothed, trackId: best.trackId, missed: 0 })
      } else fresh.push({ ...detection, bbox, trackId: nextId++, missed: 0 })
    }
    const known = tracks.map((track) => matched.get(track) ?? { ...track, missed: track.missed + 1 })
    tracks = [...known.filter(({ missed }) => missed <= MOST_MISSED), ...fresh]
    return tracks
  }
}

function likeness(track: TrackedPerson, seen: PersonDetection & { bbox: Box }, diagonal: number): number {
  const [one, other] = [centre(track.bbox), centre(seen.bbox)]
  const distance = Math.hypot(one[0] - other[0], one[1] - other[1]) / diagonal
  // Falls to 0 at 12% of the diagonal, which is about 264 pixels in a picture of 1920 by 1080.
  const nearness = Math.max(0, 1 - distance / 0.12)
  return overlap(track.bbox, seen.bbox) * 0.72 + nearness * 0.28 + (track.className === seen.className ? 0.08 : 0)
}

/** The shared part of what two boxes cover together. */
function overlap(one: Box, other: Box): number {
  const shared = area([Math.max(one[0], other[0]), Math.max(one[1], other[1]), Math.min(one[2], other[2]), Math.min(one[3], other[3])])
  return shared / Math.max(Number.EPSILON, area(one) + area(other) - shared)
}

/**
 * Sides below 0 count as 0. Otherwise two boxes apart in both directions would seem to share an
 * area, as minus times minus gives plus.
 */
const area = ([left, top, right, bottom]: Box) => Math.max(0, right - left) * Math.max(0, bottom - top)
const centre = ([left, top, right, bottom]: Box) => [(left + right) / 2, (top + bottom) / 2] as const
const round = (value: number) => Math.round(value * 100) / 100
