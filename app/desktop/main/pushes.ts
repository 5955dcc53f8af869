import type { BrowserWindow, WebContents } from 'electron'
import type { Pushes } from '../shared/channels'
import type { Sender } from './channels'

type Push = <Name extends keyof Pushes>(name: Name, ...news: Parameters<Pushes[Name]>) => void
type MaybeWindow = BrowserWindow | null | undefined

/** The ways from the main process to pages. Each skips windows and pages that are gone. */
export interface Announcer {
  pushToWindow<Name extends keyof Pushes>(window: MaybeWindow, name: Name, ...news: Parameters<Pushes[Name]>): void
  /** The windows that show the client's general state: main window, leave board, smart attendance, course card. */
  notifyRendererWindows: Push
  pushToEveryWindow: Push
  /** Every page that passes the sender test, embedded views included. */
  pushToPages<Name extends keyof Pushes>(to: Sender, name: Name, ...news: Parameters<Pushes[Name]>): void
}

export function createAnnouncer({
  allWindows,
  allContents,
  stateWindows,
}: {
  allWindows: () => BrowserWindow[]
  allContents: () => WebContents[]
  /** In the order in which they are told. */
  stateWindows: () => MaybeWindow[]
}): Announcer {
  const pushToWindow: Announcer['pushToWindow'] = (window, name, ...news) => {
    if (window && !window.isDestroyed() && !window.webContents.isDestroyed()) window.webContents.send(name, ...news)
  }
  return {
    pushToWindow,
    notifyRendererWindows(name, ...news) {
      for (const window of stateWindows()) pushToWindow(window, name, ...news)
    },
    pushToEveryWindow(name, ...news) {
      for (const window of allWindows()) pushToWindow(window, name, ...news)
    },
    pushToPages(to, name, ...news) {
      for (const contents of allContents()) {
        if (contents.isDestroyed()) continue
        const speaker = { url: contents.getURL(), isTopFrame: true, contents, window: null, reply: () => {} }
        if (to(speaker)) contents.send(name, ...news)
      }
    },
  }
}

/** The platform warns of a leak when many listeners wait for one load, so there is one for all. */
const waiting = new WeakMap<WebContents, (() => void)[]>()

/** Runs `send` once the page has loaded: now, or after the load that is under way. */
export function sendWhenLoaded({ webContents }: BrowserWindow, send: () => void): void {
  const queue = waiting.get(webContents)
  if (!webContents.isLoadingMainFrame()) send()
  else if (queue) queue.push(send)
  else {
    const sends = [send]
    waiting.set(webContents, sends)
    webContents.once('did-finish-load', () => {
      waiting.delete(webContents)
      for (const one of sends) one()
    })
  }
}
