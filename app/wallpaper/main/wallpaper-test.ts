import { app, type BrowserWindow, screen } from 'electron'
import type { Core } from '../../desktop/main/core'
import { behindIcons, createDesktopPlace } from './desktop-place'

/** Windows moves a new window once more after it has shown it. */
const SETTLES_MS = 800

/** Shows on a classroom's PC whether its Windows takes a window behind the icons at all. The wallpaper itself stays away. */
export function openWallpaperTest(core: Core): void {
  const { clock, openPage, debug } = core
  let window: BrowserWindow | null = null
  const live = () => (window && !window.isDestroyed() ? window : null)
  const { position } = createDesktopPlace({ ...core, tag: 'wallpaper-test', window: live })

  void app.whenReady().then(() => {
    console.log('[wallpaper-test] desktop wallpaper test mode enabled')
    window = openPage({
      page: 'wallpaper-test',
      options: { ...behindIcons(), backgroundColor: '#14b8a6', webPreferences: { backgroundThrottling: false } },
      onLoaded() {
        void position()
        clock.after(SETTLES_MS, () => void position())
      },
    })
    if (debug) {
      window.webContents.on('console-message', (_event, level, message, line, source) =>
        console.log(`[wallpaper-test][renderer:${level}] ${message} (${source}:${line})`),
      )
    }
    screen.on('display-metrics-changed', () => void position())
    screen.on('display-added', () => void position())
    screen.on('display-removed', () => void position())
  })
}
