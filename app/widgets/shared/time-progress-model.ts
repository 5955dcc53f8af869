import { between } from '../../desktop/shared/read'

/** How much of the time from `start` to `target` is left, as a share of 1, and the colour that says so. */
export function remaining(start: number, target: number, now = Date.now()): { ratio: number; percent: number; color: string } {
  const span = target - start
  const ratio = span > 0 && Number.isFinite(span) ? between((target - now) / span, 0, 1) : 0
  const color = ratio > 0.4 ? '#35bd83' : ratio > 0.1 ? '#e7b943' : '#ef655e'
  return { ratio, percent: Math.round(ratio * 100), color }
}
