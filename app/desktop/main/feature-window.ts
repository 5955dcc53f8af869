import { join } from 'node:path'
import { BrowserWindow, type BrowserWindowConstructorOptions, type WebPreferences } from 'electron'
import type { Clock } from './clock'
import type { Layer, Layers } from './layers'
import type { LoadOrder } from './load-order'

export interface PageWindowRequest {
  /** The page's name, without its extension. */
  page: string
  query?: Record<string, string>
  /** A transparent window has its `backgroundColor` where Windows can't show it transparent. */
  options: BrowserWindowConstructorOptions
  /** An isolated page's own bridge; without it the page gets the client's channels. */
  bridge?: string
  /** The window comes by itself, so during slides it leaves them the keyboard. */
  uninvited?: boolean
  /** The window is still hidden: its page loads after those that people wait for. */
  unseen?: boolean
  /** Where it stands among those that are always on top. */
  layer?: Layer
  /** Sends the window its first data: after each load, so a reloaded page has it again. */
  onLoaded?(window: BrowserWindow): void
}

export type OpenPage = (request: PageWindowRequest) => BrowserWindow

const REVIVAL_DELAY_MS = 3000
/** The background of most pages. */
const PAPER = '#f3f6f4'

const seeThrough = ({ backgroundColor = PAPER, ...options }: BrowserWindowConstructorOptions, isPossible: boolean) =>
  isPossible ? options : { ...options, transparent: false, backgroundColor }

/** What a page of the client may do by itself, which is little. `bridge` is that of an isolated one. */
export const pagePreferences = ({ appFolder, debug }: { appFolder: string; debug: boolean }, bridge?: string): WebPreferences => ({
  preload: join(appFolder, 'preload', `${bridge ?? 'channels'}.js`),
  contextIsolation: true,
  nodeIntegration: false,
  // The main window's tools are frames of its page and speak for themselves.
  nodeIntegrationInSubFrames: !bridge,
  sandbox: true,
  devTools: debug,
})

/** Opens windows that show a page of the client. Bridges always come from the installed program. */
export function createPageOpener({
  clock,
  appFolder,
  pageFile,
  debug,
  layers,
  inOrder,
  isTaught,
  seesThrough,
}: {
  clock: Clock
  appFolder: string
  pageFile: (name: string) => string
  debug: boolean
  layers: Layers
  inOrder: LoadOrder['inOrder']
  /** A teacher shows slides. */
  isTaught: () => boolean
  /** False where transparent windows would be black. */
  seesThrough: () => boolean
}): OpenPage {
  return ({ page, query, options, bridge, uninvited, unseen = false, layer, onLoaded }) => {
    const window = new BrowserWindow({
      ...(options.transparent ? seeThrough(options, seesThrough()) : options),
      ...(uninvited && { show: false }),
      webPreferences: { ...options.webPreferences, ...pagePreferences({ appFolder, debug }, bridge) },
    })
    layers.watch(window)
    if (layer) layers.put(window, layer)
    if (options.alwaysOnTop) window.setAlwaysOnTop(true)
    if (uninvited) {
      leaveKeyboard(window, isTaught)
      if (options.show !== false) window.show()
    }
    // The page's own title would take the place of the one that names this build.
    if (options.title) window.on('page-title-updated', (event) => event.preventDefault())
    // A page outlives its window by a moment, in which its load may still end.
    if (onLoaded) window.webContents.on('did-finish-load', () => window.isDestroyed() || onLoaded(window))
    // Nobody in a classroom can repair a blank window.
    window.webContents.on('render-process-gone', (_event, { reason }) => {
      if (reason !== 'clean-exit') console.error(`[windows] ${page} has ended:`, reason)
      clock.after(REVIVAL_DELAY_MS, () => {
        if (!window.isDestroyed()) window.reload()
      })
    })
    // Closing the window before its page has come is no fault.
    const load = () =>
      window.loadFile(pageFile(`${page}.html`), { query }).catch((error) => {
        if (!window.isDestroyed()) console.error(`[windows] ${page} did not load:`, error)
      })
    inOrder(window, load, { isUnseen: unseen })
    return window
  }
}

/** While `isTaught`, the window neither comes with the keyboard nor takes it later, however it is shown. */
function leaveKeyboard(window: BrowserWindow, isTaught: () => boolean): void {
  const show = window.show.bind(window)
  const focus = window.focus.bind(window)
  window.show = () => (isTaught() ? window.showInactive() : show())
  window.focus = () => void (isTaught() || focus())
}

/**
 * The one window of a feature: brought forward while it lives, created anew after it closed.
 * `current` is the reference that sender tests and pushes use.
 */
export function createFeatureWindow(create: () => BrowserWindow) {
  let current: BrowserWindow | null = null
  const live = () => (current && !current.isDestroyed() ? current : null)
  return {
    current: live,
    /** Returns the window and whether it was created now. */
    open(): { window: BrowserWindow; created: boolean } {
      const existing = live()
      if (existing) {
        if (existing.isMinimized()) existing.restore()
        existing.show()
        existing.focus()
        return { window: existing, created: false }
      }
      const window = create()
      current = window
      window.once('closed', () => {
        // A window that has replaced this one must not be forgotten with it.
        if (current === window) current = null
      })
      return { window, created: true }
    },
    close() {
      live()?.close()
    },
  }
}
