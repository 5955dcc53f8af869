import type { BrowserWindow, Screen } from 'electron'
import { type Clock, every } from './clock'

const LOOK_EVERY_MS = 200

export type LetMouseThrough = (window: BrowserWindow, through: boolean) => void

/**
 * Lets the mouse through a window where nothing of it is seen. The page still hears where the mouse is, but not that it has
 * left: then the window takes it again by itself, since a finger comes without moving first and must find the window.
 */
export function createMouseThrough(clock: Clock, screen: Pick<Screen, 'getCursorScreenPoint'>): LetMouseThrough {
  const watched = new WeakMap<BrowserWindow, () => void>()

  function take(window: BrowserWindow): void {
    watched.get(window)?.()
    watched.delete(window)
    if (!window.isDestroyed()) window.setIgnoreMouseEvents(false)
  }

  return (window, through) => {
    if (!through) return take(window)
    if (watched.has(window)) return
    window.setIgnoreMouseEvents(true, { forward: true })
    const look = () => {
      if (window.isDestroyed() || !holds(window.getBounds(), screen.getCursorScreenPoint())) take(window)
    }
    watched.set(window, every(clock, LOOK_EVERY_MS, look))
  }
}

const holds = ({ x, y, width, height }: Electron.Rectangle, at: Electron.Point) =>
  at.x >= x && at.x < x + width && at.y >= y && at.y < y + height
