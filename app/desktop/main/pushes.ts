import type { BrowserWindow, WebContents, WebFrameMain } from 'electron'
import type { Pushes } from '../shared/channels'
import type { Sender } from './channels'

type Push = <Name extends keyof Pushes>(name: Name, ...news: Parameters<Pushes[Name]>) => void
type MaybeWindow = BrowserWindow | null | undefined

/** The ways from the main process to pages, the tools framed in them included. Each skips windows and pages that are gone. */
export interface Announcer {
  pushToWindow<Name extends keyof Pushes>(window: MaybeWindow, name: Name, ...news: Parameters<Pushes[Name]>): void
  /** The windows that show the client's general state. */
  notifyRendererWindows: Push
  /** Makes a window one of these: main window, leave board, smart attendance, course card. */
  addStateWindow(window: () => MaybeWindow): void
  pushToEveryWindow: Push
  /** Every page that passes the sender test, wherever it is shown. */
  pushToPages<Name extends keyof Pushes>(to: Sender, name: Name, ...news: Parameters<Pushes[Name]>): void
}

export function createAnnouncer({
  allWindows,
  allContents,
}: {
  allWindows: () => BrowserWindow[]
  allContents: () => WebContents[]
}): Announcer {
  const stateWindows: (() => MaybeWindow)[] = []
  const pushToWindow: Announcer['pushToWindow'] = (window, name, ...news) => {
    if (window && !window.isDestroyed()) for (const frame of framesOf(window.webContents)) send(frame, name, news)
  }
  return {
    pushToWindow,
    notifyRendererWindows(name, ...news) {
      for (const window of stateWindows) pushToWindow(window(), name, ...news)
    },
    addStateWindow: (window) => void stateWindows.push(window),
    pushToEveryWindow(name, ...news) {
      for (const window of allWindows()) pushToWindow(window, name, ...news)
    },
    pushToPages(to, name, ...news) {
      for (const contents of allContents()) {
        for (const frame of framesOf(contents)) {
          const speaker = { url: frame.url, isTopFrame: frame === contents.mainFrame, frame, contents, window: null, reply: () => {} }
          if (to(speaker)) send(frame, name, news)
        }
      }
    },
  }
}

/** Empty for a page that has crashed, whose frames throw until it is loaded anew. */
export function framesOf(contents: WebContents): WebFrameMain[] {
  try {
    return contents.isDestroyed() ? [] : contents.mainFrame.framesInSubtree
  } catch {
    return []
  }
}

function send(frame: WebFrameMain, name: string, news: unknown[]): void {
  try {
    frame.send(name, ...news)
  } catch (error) {
    // The frame is just loading another page, which reads for itself what it needs.
    console.warn(`[channels] ${name} reached nobody:`, error)
  }
}

/** The platform warns of a leak when many listeners wait for one load, so there is one for all. */
const waiting = new WeakMap<WebContents, (() => void)[]>()

/**
 * Runs `send` once the page has loaded: now, or after the load that is under way. A load is under way until
 * `did-stop-loading`, even when `did-finish-load` has come.
 */
export function sendWhenLoaded({ webContents }: BrowserWindow, send: () => void): void {
  const queue = waiting.get(webContents)
  // A page without an address has not begun to load.
  if (!webContents.isLoadingMainFrame() && webContents.getURL()) send()
  else if (queue) queue.push(send)
  else {
    const sends = [send]
    waiting.set(webContents, sends)
    webContents.once('did-stop-loading', () => {
      waiting.delete(webContents)
      if (!webContents.isDestroyed()) for (const one of sends) one()
    })
  }
}
