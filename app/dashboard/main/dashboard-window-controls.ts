import type { BrowserWindow } from 'electron'
import type { Channels } from '../../desktop/main/channels'
import { whenFullScreenChanges } from '../../desktop/main/full-screen'
import type { Announcer } from '../../desktop/main/pushes'
import { fromTopFrame } from '../../desktop/main/senders'
import type { DashboardWindowState } from '../shared/channels'

/** The main window has no frame of the system's: its page's buttons move it, and nobody else's. */
export function registerDashboardWindowControls({
  channels,
  getMainWindow,
  isLocked,
}: {
  channels: Channels
  getMainWindow: () => BrowserWindow | null
  isLocked: () => boolean
}): void {
  channels.hear('dashboard-window-action', fromTopFrame(getMainWindow), (action) => {
    const window = getMainWindow()
    if (!window || isLocked()) return
    if (action === 'minimize') window.minimize()
    else if (action === 'close') window.close()
    else if (action === 'maximize') toggleMaximized(window)
  })
  // A question that floats above the window must not cover the exit menu.
  channels.hear('dashboard-exit-menu', fromTopFrame(getMainWindow), (isOpen) => {
    if (!isLocked()) getMainWindow()?.setAlwaysOnTop(isOpen === true)
  })
}

/** Tells the page of each change in the state of its window. */
export function observeDashboardWindowState(window: BrowserWindow, { pushToWindow }: Announcer): void {
  const tell = () => window.isDestroyed() || pushToWindow(window, 'dashboard-window-state', dashboardWindowState(window))
  window.on('maximize', tell)
  window.on('unmaximize', tell)
  whenFullScreenChanges(window, tell)
  window.webContents.on('did-finish-load', tell)
}

const dashboardWindowState = (window: BrowserWindow): DashboardWindowState => ({
  maximized: window.isMaximized(),
  fullScreen: window.isFullScreen(),
})

function toggleMaximized(window: BrowserWindow): void {
  if (window.isFullScreen()) window.setFullScreen(false)
  else if (window.isMaximized()) window.unmaximize()
  else window.maximize()
}
