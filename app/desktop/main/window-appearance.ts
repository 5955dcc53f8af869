import { join } from 'node:path'
import type { App, BrowserWindow, Menu } from 'electron'

/** Gives every window of the client its icon and takes the menus away. Call it before the platform is ready. */
export function installClientWindowAppearance({
  app,
  allWindows,
  menu,
  root,
  platform,
}: {
  app: Pick<App, 'on' | 'whenReady'>
  allWindows: () => BrowserWindow[]
  menu: Pick<typeof Menu, 'setApplicationMenu'>
  /** The folder of the installed program. */
  root: string
  platform: NodeJS.Platform
}): void {
  const icon = join(root, 'assets', platform === 'win32' ? 'logo-rounded.ico' : 'logo-rounded.png')

  function dress(window: BrowserWindow) {
    if (window.isDestroyed()) return
    // macOS takes the icon from the application and keeps one menu for all windows.
    if (platform === 'darwin') return
    window.removeMenu()
    window.setMenuBarVisibility(false)
    try {
      window.setIcon(icon)
    } catch (error) {
      // The window has the program's own icon then. What is thrown here would keep it from coming up.
      console.error('[windows] no icon:', error)
    }
  }

  app.on('browser-window-created', (_event, window) => dress(window))
  app
    .whenReady()
    .then(() => {
      menu.setApplicationMenu(null)
      allWindows().forEach(dress)
    })
    .catch((error) => console.error('[windows] appearance:', error))
}
