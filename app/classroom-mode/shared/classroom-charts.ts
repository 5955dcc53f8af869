import { chinaDateTime } from '../../desktop/shared/china-time'
import { between } from '../../desktop/shared/read'
import type { CourseWindow, TimelineSample } from './classroom-timeline'

// The charts of a session as plain data, which the page draws.

export interface ChartSpan {
  startAt: number
  endAt: number
}
export type CurvePoint = { t: number; v: number }
export type ChartData = ChartSpan & {
  /** Along the time axis. */
  labels: string[]
}

/** The least time that a bar stands for, since less may pass without a sample. */
const LEAST_BAR_MS = 2000

/** The last minutes as at most so many bars; a bar without sound is null. */
export function recentBars(
  samples: readonly TimelineSample[],
  window: CourseWindow,
  { now, minutes, most }: { now: number; minutes: number; most: number },
): ChartData & { values: (number | null)[] } {
  const end = window.scheduled ? Math.min(now, window.endAt) : now
  const startAt = Math.max(window.startAt, end - minutes * 60_000)
  const endAt = Math.max(end, startAt + 1000)
  const count = between(Math.floor((endAt - startAt) / LEAST_BAR_MS), 1, most)
  return { startAt, endAt, values: bucketSamples(samples, { startAt, endAt }, count), labels: timeLabels({ startAt, endAt }, 4, true) }
}

/** The curve of the whole session. In a planned one, the time that is still to come stays empty. */
export function wholeCurve(
  samples: readonly TimelineSample[],
  { startAt, endAt, scheduled }: CourseWindow,
  { now, points, labels = 7 }: { now: number; points: number; labels?: number },
): ChartData & { segments: CurvePoint[][] } {
  const span = { startAt, endAt: scheduled ? endAt : Math.max(now, startAt + 1000) }
  const isShort = span.endAt - span.startAt < labels * 60_000
  return { ...span, segments: curveSegments(samples, span, points), labels: timeLabels(span, labels, isShort) }
}

export function bucketSamples(samples: readonly TimelineSample[], { startAt, endAt }: ChartSpan, count: number): (number | null)[] {
  const sums = Array.from({ length: count }, () => ({ sum: 0, count: 0 }))
  const span = Math.max(1, endAt - startAt)
  // The newest samples come last, so that the search can end at the first one before the span.
  for (let index = samples.length - 1; index >= 0; index--) {
    const { t, v } = samples[index] as TimelineSample
    if (t < startAt) break
    const bucket = sums[Math.min(count - 1, Math.floor(((t - startAt) / span) * count))]
    if (v === null || t > endAt || !bucket) continue
    bucket.sum += v
    bucket.count++
  }
  return sums.map((bucket) => (bucket.count ? bucket.sum / bucket.count : null))
}

/** Instants spread evenly over a span, its first and its last included. */
export function timeLabels({ startAt, endAt }: ChartSpan, count: number, withSeconds = false): string[] {
  return Array.from({ length: count }, (_, index) => {
    const at = startAt + ((endAt - startAt) * index) / (count - 1)
    return chinaDateTime(at).slice(11, withSeconds ? 19 : 16)
  })
}

/** Shorter pauses between two samples are no gaps: timers are not exact. */
const LEAST_GAP_MS = 2500

/** The curve in runs without a gap, with at most one point in each of `count` parts of the span. */
export function curveSegments(samples: readonly TimelineSample[], { startAt, endAt }: ChartSpan, count: number): CurvePoint[][] {
  const width = Math.max(1, endAt - startAt) / count
  const gap = Math.max(LEAST_GAP_MS, width)
  const runs: CurvePoint[][] = []
  let run: CurvePoint[] = []
  let part = { place: -1, t: 0, v: 0, size: 0 }
  let previous = Number.NaN

  function closePart() {
    if (part.size) run.push({ t: part.t / part.size, v: part.v / part.size })
    part = { place: -1, t: 0, v: 0, size: 0 }
  }
  function closeRun() {
    closePart()
    if (run.length) runs.push(run)
    run = []
    previous = Number.NaN
  }

  for (const { t, v } of samples) {
    if (!(t >= startAt && t <= endAt)) continue
    if (v === null) {
      closeRun()
      continue
    }
    if (t - previous > gap || t < previous) closeRun()
    const place = Math.min(count - 1, Math.floor((t - startAt) / width))
    if (place !== part.place) closePart()
    part.place = place
    part.t += t
    part.v += v
    part.size++
    previous = t
  }
  closeRun()
  return runs
}

/** Where a point lies in a chart of that size, with some room for the line at its edges. */
export function pointPlace({ t, v }: CurvePoint, { startAt, endAt }: ChartSpan, width: number, height: number): { x: number; y: number } {
  const x = ((t - startAt) / Math.max(1, endAt - startAt)) * width
  return { x: between(x, 1, width - 1), y: height - 3 - (between(v, 0, 100) / 100) * (height - 6) }
}
