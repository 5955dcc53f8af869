import { type BrowserWindow, type BrowserWindowConstructorOptions, type Rectangle, screen } from 'electron'
import { pause } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'
import type { DesktopAttachResult } from '../shared/channels'
import { attachDesktopWindow } from './desktop-wallpaper'

const ATTACH_AGAIN_MS = 50

/** How a window is opened that is to lie behind the icons. It is opaque: one that can be seen through vanishes there. */
export const behindIcons = (): BrowserWindowConstructorOptions => ({
  ...screen.getPrimaryDisplay().bounds,
  // Windows does not know this type; other systems have windows for the desktop themselves.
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
  /** Names the window in the log. */
  tag: string
  window: () => BrowserWindow | null
  /** Called once the window lies behind the icons, or has been hidden. */
  placed?: (result: DesktopAttachResult) => void
}

/** The place of one window behind the icons of the primary display. It is shown there or nowhere. */
export function createDesktopPlace({ clock, isQuiting, platform, runCommand, tag, window, placed }: DesktopPlaceNeeds) {
  let attaching: Promise<DesktopAttachResult> | undefined
  /** The attempt that follows the one under way, if somebody has asked for it meanwhile. */
  let next: Promise<boolean> | undefined
  let timesLeft = 0

  async function attach(target: BrowserWindow, bounds: Rectangle): Promise<DesktopAttachResult> {
    if (platform !== 'win32') return { ok: false, error: 'not Windows' }
    try {
      const result = await attachDesktopWindow(handleOf(target), screen.dipToScreenRect(target, bounds), runCommand)
      console.log(`[${tag}] attach result:`, JSON.stringify(result))
      return result
    } catch (error) {
      // Windows has just taken the window away, or its display is gone.
      console.warn(`[${tag}] not attached:`, error)
      return { ok: false, error: (error as Error).message }
    }
  }

  /**
   * Puts the window behind the icons, and says whether it lies there. All calls while Windows is at work lead to one more
   * attempt afterwards.
   */
  async function position(): Promise<boolean> {
    const target = window()
    if (!target) return false
    const { bounds } = screen.getPrimaryDisplay()
    target.setBounds(bounds)
    // The mouse is for the icons. If this window followed it too, it would have to wait for this process.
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
    /** Drops the attempt that is under way. It is returned, since Windows is still working on it. */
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
