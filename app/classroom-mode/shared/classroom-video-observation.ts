import { assign } from '../../desktop/shared/assign'
import type { DetectionFrame, Point } from '../../smart-attendance/shared/person-detection'

/** What the camera says of the class. Somebody has to look before anybody is told off. */
export interface VideoObservationSummary {
  count: number
  /** How many people more, or fewer, than five minutes ago. */
  change: number
  /** Null where the seats are not known to the camera. */
  empty: number | null
  away: number | null
  /** How often somebody seemed to have left a seat. */
  eventCount: number
}

interface Seat {
  /** How often somebody sat there. */
  hits: number
  missingAt?: number
  lastCenter?: Point
  isAway: boolean
  /** Since when somebody stands beside the seat. */
  movedSince?: number
  movedHits: number
}

const LOOK_BACK_MS = 300_000
const FORGET_AFTER_MS = 120_000
const EMPTY_AFTER_MS = 30_000
const MOVED_FOR_MS = 10_000
const USUAL_WIDTH = 1280

/** Follows one view of the class, from picture to picture. */
export class VideoObservation {
  private counts: { at: number; count: number }[] = []
  private seats = new Map<string, Seat>()
  private eventCount = 0

  update({ personCount, seatMapping, results, imageSize }: DetectionFrame, at: number): VideoObservationSummary | undefined {
    if (personCount === undefined) return undefined
    const before = this.counts[this.counts.length - 1]
    if (before && at - before.at > FORGET_AFTER_MS) this.seats.clear()
    this.counts = [...this.counts.filter((one) => at - one.at <= LOOK_BACK_MS), { at, count: personCount }]

    const { enabled, absenceReliable, mode, outliers } = seatMapping
    const isReliable = enabled && absenceReliable && !mode.startsWith('automatic_')
    let empty = 0
    let away = 0
    if (!isReliable) this.seats.clear()
    else {
      const free = new Set(outliers)
      const reach = Math.max(30, (imageSize?.width || USUAL_WIDTH) * 0.05)
      for (const { studentId, seatLabel, status, metadata } of results) {
        const id = studentId || seatLabel
        const seat = this.seats.get(id) ?? { hits: 0, isAway: false, movedHits: 0 }
        this.seats.set(id, seat)
        if (status !== 'absent') {
          assign(seat, { missingAt: undefined, isAway: false, movedSince: undefined, movedHits: 0 })
          if (status === 'present') assign(seat, { hits: seat.hits + 1, lastCenter: metadata.detectionCenter })
          continue
        }
        seat.missingAt ??= at
        if (at - seat.missingAt >= EMPTY_AFTER_MS) empty++
        const beside = nearest(seat.lastCenter, free, reach)
        if (beside) free.delete(beside)
        seat.movedHits = beside ? seat.movedHits + 1 : 0
        seat.movedSince = beside ? (seat.movedSince ?? at) : undefined
        if (!this.hasLeft(seat, at)) continue
        away++
        if (!seat.isAway) this.eventCount++
        seat.isAway = true
      }
    }
    const change = personCount - (this.counts[0]?.count ?? personCount)
    return { count: personCount, change, empty: isReliable ? empty : null, away: isReliable ? away : null, eventCount: this.eventCount }
  }

  private hasLeft({ hits, missingAt = Infinity, movedHits, movedSince = Infinity }: Seat, at: number): boolean {
    return hits >= 3 && at - missingAt >= EMPTY_AFTER_MS && movedHits >= 2 && at - movedSince >= MOVED_FOR_MS
  }
}

function nearest(from: Point | undefined, points: Iterable<Point>, reach: number): Point | undefined {
  if (!from) return undefined
  let found: Point | undefined
  let least = reach
  for (const point of points) {
    const distance = Math.hypot(point[0] - from[0], point[1] - from[1])
    if (distance >= least) continue
    least = distance
    found = point
  }
  return found
}
