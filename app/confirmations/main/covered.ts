import type { BrowserWindow, Rectangle } from 'electron'

/** From then on people no longer see what they are asked. */
const COVERED_PART = 1 / 3

type Seen = Pick<BrowserWindow, 'isDestroyed' | 'isVisible' | 'isMinimized' | 'isAlwaysOnTop' | 'getBounds'>

/** Whether another of the client's windows that float above all others lies over a good part of this one. */
export function isCovered<Window extends Seen>(window: Window, all: readonly Window[]): boolean {
  const own = window.getBounds()
  return all.some((other) => {
    if (other === window || other.isDestroyed() || !other.isVisible() || other.isMinimized() || !other.isAlwaysOnTop()) return false
    return sharedArea(own, other.getBounds()) >= own.width * own.height * COVERED_PART
  })
}

function sharedArea(one: Rectangle, other: Rectangle): number {
  const shared = (at: 'x' | 'y', length: 'width' | 'height') =>
    Math.min(one[at] + one[length], other[at] + other[length]) - Math.max(one[at], other[at])
  return Math.max(0, shared('x', 'width')) * Math.max(0, shared('y', 'height'))
}
