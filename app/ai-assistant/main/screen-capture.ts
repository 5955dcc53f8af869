import { type BrowserWindow, screen } from 'electron'
import { pause } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'
import { fromWindow } from '../../desktop/main/senders'
import { fields } from '../../desktop/shared/read'
import type { ScreenCaptureResult } from '../shared/channels'

/** As long as Windows takes to fade a window out. */
const FADE_MS = 250
/** Longer than a slow PC takes to film its own screen. */
const READY_MS = 15_000

/** Lets somebody cut a question out of what the screen shows, without the window from which that was asked. */
export function createScreenCapture({ clock, channels, openPage }: Pick<Core, 'clock' | 'channels' | 'openPage'>) {
  let captureWindow: BrowserWindow | undefined
  let newest = 0
  let underWay = 0
  let finish: (result: ScreenCaptureResult | null) => void = () => {}
  const overlay = fromWindow(() => captureWindow)

  channels.hear('capture-ready', overlay, () => {
    captureWindow?.show()
    captureWindow?.focus()
  })
  channels.hear('capture-cancel', overlay, () => finish(null))
  channels.hear('capture-complete', overlay, (said) => {
    const { picture, action } = fields(said)
    finish(picture instanceof Uint8Array ? { picture, action: action === 'ask-ai' ? action : 'preview' } : null)
  })

  function open(): Promise<ScreenCaptureResult | null> {
    return new Promise((resolve) => {
      const window = openPage({
        page: 'capture',
        options: {
          ...screen.getPrimaryDisplay().bounds,
          show: false,
          frame: false,
          fullscreen: true,
          alwaysOnTop: true,
          skipTaskbar: true,
          backgroundColor: '#000000',
          webPreferences: { backgroundThrottling: false },
        },
      })
      captureWindow = window
      const end = (result: ScreenCaptureResult | null) => {
        cancelWait()
        // Comes first: the end of the window would say that nothing was chosen.
        resolve(result)
        if (!window.isDestroyed()) window.destroy()
      }
      finish = end
      const cancelWait = clock.after(READY_MS, () => window.isVisible() || end(null))
      window.once('closed', () => end(null))
      window.webContents.on('render-process-gone', () => end(null))
    })
  }

  function cancel(): void {
    newest += 1
    finish(null)
  }

  return {
    /** Null when nothing was chosen. The window that asks is back in any case. */
    async capture(asking: BrowserWindow | null): Promise<ScreenCaptureResult | null> {
      cancel()
      const own = newest
      underWay += 1
      asking?.hide()
      try {
        await pause(clock, FADE_MS)
        return own === newest ? await open() : null
      } finally {
        underWay -= 1
        // Pressed twice, the window stays away for the second press.
        if (!underWay && asking && !asking.isDestroyed()) {
          asking.show()
          asking.focus()
        }
      }
    },
    /** Call when the page that wanted the picture has gone. */
    cancel,
  }
}
