import type { BrowserWindow } from 'electron'

/**
 * Runs `look` when a window has taken the whole screen or given it back. The system tells of it before the window
 * changes, and also when nothing does.
 */
export function whenFullScreenChanges(window: BrowserWindow, look: () => void): void {
  const lookSoon = () =>
    void setImmediate(() => {
      if (!window.isDestroyed()) look()
    })
  window.on('enter-full-screen', lookSoon)
  window.on('leave-full-screen', lookSoon)
}
