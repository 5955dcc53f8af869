import type { BrowserWindow, Rectangle } from 'electron'
import { every } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'
import type { TaskbarController } from './app-lock-taskbar'

const TAKE_KEYBOARD_EVERY_MS = 1000

export interface LockOverlayNeeds extends Pick<Core, 'clock' | 'openPage' | 'layers'> {
  /** The client's window that has the keyboard; none while another program has it. */
  focusedWindow: () => BrowserWindow | null
  /** The display that is to be covered. */
  displayBounds: () => Rectangle
  taskbar: Pick<TaskbarController, 'hide' | 'hideLater'>
}

/** The window that covers the screen of a locked PC and holds the keyboard. */
export function createLockOverlay({ clock, openPage, layers, focusedWindow, displayBounds, taskbar }: LockOverlayNeeds) {
  let overlay: BrowserWindow | null = null

  function openOverlay(): BrowserWindow {
    const window = openPage({
      page: 'app-lock',
      layer: 'lock',
      options: {
        ...displayBounds(),
        title: '应用锁屏',
        frame: false,
        fullscreen: true,
        kiosk: true,
        resizable: false,
        movable: false,
        minimizable: false,
        maximizable: false,
        closable: false,
        skipTaskbar: true,
        alwaysOnTop: true,
      },
    })
    // Alt+F4 must not open the lock. The client itself destroys the window, which does not ask this.
    window.on('close', (event) => event.preventDefault())
    const stopLooking = every(clock, TAKE_KEYBOARD_EVERY_MS, () => takeKeyboardBack(window))
    window.once('closed', () => {
      stopLooking()
      if (overlay === window) overlay = null
    })
    return window
  }

  /** Takes the keyboard back, so that nobody types blindly into what lies below the lock, such as Windows' "Run". */
  function takeKeyboardBack(window: BrowserWindow): void {
    const focused = focusedWindow()
    if (focused && (focused === window || layers.isAbove(focused, 'lock'))) return
    // Windows leaves the keyboard with another program, unless a window comes back that was minimised.
    if (!focused) window.minimize()
    window.focus()
  }

  return {
    current: () => overlay,
    show(): void {
      void taskbar.hide()
      if (overlay) overlay.setBounds(displayBounds())
      else overlay = openOverlay()
      const bringForward = () => {
        overlay?.setAlwaysOnTop(true)
        overlay?.focus()
      }
      overlay.setKiosk(true)
      overlay.show()
      bringForward()
      taskbar.hideLater(bringForward)
    },
    close(): void {
      overlay?.setKiosk(false)
      overlay?.destroy()
      overlay = null
    },
  }
}
