import type { BrowserWindow } from 'electron'
import type { Clock } from './clock'
import type { OpenPage } from './feature-window'

const LOAD_TIMEOUT_MS = 15_000

export interface HiddenPageEvents {
  /** The page listens now, for the first time or again. */
  loaded(): void
  /** The page has crashed or was closed, and what it was doing is lost. */
  lost(): void
}

/** A page that works for the client and is never shown: it plays, films or receives what only a page can. */
export function createHiddenPage(
  { clock, openPage }: { clock: Clock; openPage: OpenPage },
  page: string,
  { loaded, lost }: HiddenPageEvents,
) {
  let window: BrowserWindow | null = null
  let isLoaded = false

  function create(): BrowserWindow {
    isLoaded = false
    const created = openPage({
      page,
      options: { show: false, width: 1, height: 1, skipTaskbar: true, webPreferences: { backgroundThrottling: false } },
      onLoaded() {
        isLoaded = true
        loaded()
      },
    })
    const lose = () => created.isDestroyed() || created.destroy()
    const cancelTimeout = clock.after(LOAD_TIMEOUT_MS, () => isLoaded || lose())
    // The work of a crashed page is lost; the next one who needs it gets a new page.
    created.webContents.on('render-process-gone', lose)
    created.once('closed', () => {
      cancelTimeout()
      if (window !== created) return
      window = null
      isLoaded = false
      lost()
    })
    return created
  }

  return {
    current: () => window,
    isLoaded: () => isLoaded,
    open(): void {
      window ??= create()
    },
    close: () => window?.destroy(),
  }
}
