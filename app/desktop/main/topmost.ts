import type { BrowserWindow } from 'electron'
import { extend } from '../shared/assign'
import type { Clock } from './clock'
import { sendWhenLoaded } from './pushes'

export interface TopmostOptions {
  focus?: boolean
  retries?: readonly number[]
  /** Lets other windows above this one again after so many milliseconds. */
  letGoAfterMs?: number
}

export type ReinforceWindowTopmost = (window: BrowserWindow, options?: TopmostOptions) => void

/**
 * Holds a window above full-screen programs and the taskbar. They take the top again while they react to a new window,
 * so it is said several times.
 */
export function createTopmost(clock: Clock): ReinforceWindowTopmost & { letGo(window: BrowserWindow): void } {
  /** The latest hold of each window: only that one may let it go when its time is over. */
  const holds = new WeakMap<BrowserWindow, object>()

  /** Lets other windows above this one again at once. */
  function letGo(window: BrowserWindow): void {
    if (window.isDestroyed() || !holds.delete(window)) return
    window.setAlwaysOnTop(false)
    window.setVisibleOnAllWorkspaces(false)
  }

  const reinforce: ReinforceWindowTopmost = (window, { focus = false, retries = [0, 120, 360, 900], letGoAfterMs } = {}) => {
    const hold = {}
    holds.set(window, hold)
    let isFocusDue = focus
    const apply = () => {
      // The window was closed, minimised, let go or held anew meanwhile.
      if (window.isDestroyed() || window.isMinimized() || !holds.has(window)) return
      if (letGoAfterMs !== undefined && holds.get(window) !== hold) return
      try {
        window.setAlwaysOnTop(true, 'screen-saver')
        window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true })
        // Once: what has come since keeps the keyboard, and its place above.
        if (isFocusDue) window.focus()
        isFocusDue = false
      } catch (error) {
        console.warn('[windows] could not hold a window on top:', error)
      }
    }
    for (const delay of retries) clock.after(delay, apply)
    sendWhenLoaded(window, apply)
    if (letGoAfterMs === undefined) return
    clock.after(letGoAfterMs, () => {
      if (holds.get(window) === hold) letGo(window)
    })
  }
  return extend(reinforce, { letGo })
}

/** How a small window floats: its page draws all that is seen of it, and whoever opens it shows it. */
export const FLOATING_WINDOW = {
  show: false,
  frame: false,
  transparent: true,
  hasShadow: false,
  alwaysOnTop: true,
  skipTaskbar: true,
  // The system's own handles do not work on a window one sees through.
  resizable: false,
  // Without a place in the taskbar it would not come back.
  minimizable: false,
  maximizable: false,
} as const

/** Where the floating widgets stand: above ordinary windows, below what people sent, and on one virtual desktop only. */
export function applyStandardFloatingLevel(window: BrowserWindow, { focus = false } = {}): void {
  if (window.isDestroyed()) return
  try {
    window.setAlwaysOnTop(true, 'normal')
    window.setVisibleOnAllWorkspaces(false, { visibleOnFullScreen: false })
    if (focus) window.focus()
  } catch (error) {
    console.warn('[windows] could not let a window float:', error)
  }
}
