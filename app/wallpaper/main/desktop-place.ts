import { type BrowserWindow, type BrowserWindowConstructorOptions, type Rectangle, screen } from 'electron'
import { pause } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'
import type { DesktopAttachResult } from '../shared/channels'
import { attachDesktopWindow } from './desktop-wallpaper'

const ATTACH_AGAIN_MS = 50

/** How a window is opened that is to lie behind the icons. It is opaque: one that can be seen through vanishes there. */
export const behindIcons = (): BrowserWindowConstructorOptions => ({
  ...screen.getPrimaryDisplay().bounds,
  // Windows does not know it; other systems have such windows themselves.
  type: 'desktop',
  show: false,
  frame: false,
  resizable: false,
  movable: false,
  minimizable: false,
  maximizable: false,
  fullscreenable: false,
  focusable: false,
  skipTaskbar: true,
})

export interface DesktopPlaceNeeds extends Pick<Core, 'clock' | 'isQuiting' | 'platform' | 'runCommand'> {
  /** Names it in the log. */
  tag: string
  window: () => BrowserWindow | null
  /** The window lies behind the icons now, or has been hidden. */
  placed?: (result: DesktopAttachResult) => void
}

/** The place of one window behind the icons of the primary display. It is shown there or nowhere. */
export function createDesktopPlace({ clock, isQuiting, platform, runCommand, tag, window, placed }: DesktopPlaceNeeds) {
  let attaching: Promise<DesktopAttachResult> | undefined
  /** What is asked for while Windows is at it. */
  let next: Promise<boolean> | undefined
  let timesLeft = 0

  async function attach(target: BrowserWindow, bounds: Rectangle): Promise<DesktopAttachResult> {
    if (platform !== 'win32') return { ok: false, error: 'not Windows' }
    try {
      const result = await attachDesktopWindow(handleOf(target), screen.dipToScreenRect(target, bounds), runCommand)
      console.log(`[${tag}] attach result:`, JSON.stringify(result))
      return result
    } catch (error) {
      // Windows has taken it away just now, or the display.
      console.warn(`[${tag}] not attached:`, error)
      return { ok: false, error: (error as Error).message }
    }
  }

  /** Puts the window there, or back there, and says whether it lies there. What is asked for meanwhile happens once, afterwards. */
  async function position(): Promise<boolean> {
    const target = window()
    if (!target) return false
    const { bounds } = screen.getPrimaryDisplay()
    target.setBounds(bounds)
    // The mouse is for the icons. Following it from here would make it wait for this process.
    target.setIgnoreMouseEvents(true)
    if (attaching) {
      next ??= afterwards(attaching)
      return next
    }
    const attempt = attach(target, bounds)
    attaching = attempt
    const result = await attempt
    if (attaching !== attempt) return false
    attaching = undefined
    if (isQuiting() || window() !== target) return false
    // Windows' script has shown the window already, so it counts as visible; but until it is shown from here, nothing is drawn in it.
    if (result.ok) target.showInactive()
    else target.hide()
    placed?.(result)
    return result.ok
  }

  async function afterwards(underWay: Promise<DesktopAttachResult>): Promise<boolean> {
    const before = timesLeft
    await underWay
    await pause(clock, ATTACH_AGAIN_MS)
    if (timesLeft !== before) return false
    next = undefined
    return position()
  }

  return {
    position,
    /** Nothing comes of what is under way; it is returned, since Windows is still at it. */
    leave(): Promise<DesktopAttachResult> | undefined {
      const underWay = attaching
      attaching = next = undefined
      timesLeft++
      return underWay
    },
  }
}

/** The window's number in Windows, as a script takes it. */
function handleOf(window: BrowserWindow): string {
  const handle = window.getNativeWindowHandle()
  return `0x${(handle.length >= 8 ? handle.readBigUInt64LE() : handle.readUInt32LE()).toString(16)}`
}
