import type { BrowserWindow, Rectangle } from 'electron'

/** When so much of the popup is covered, people no longer see what they are asked. */
const COVERED_PART = 1 / 3

type Placed = Pick<BrowserWindow, 'getBounds'>

/** Whether one of the windows above lies over a good part of this one. */
export function isCovered(window: Placed, above: readonly Placed[]): boolean {
  const own = window.getBounds()
  return above.some((other) => sharedArea(own, other.getBounds()) >= own.width * own.height * COVERED_PART)
}

function sharedArea(one: Rectangle, other: Rectangle): number {
  const shared = (at: 'x' | 'y', length: 'width' | 'height') =>
    Math.min(one[at] + one[length], other[at] + other[length]) - Math.max(one[at], other[at])
  return Math.max(0, shared('x', 'width')) * Math.max(0, shared('y', 'height'))
}
