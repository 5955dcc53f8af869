import type * as Electron from 'electron'
import { own, WebContents } from './contents'
import { newNumber, viewChanged, views } from './desk'
import { type Offered, refuseUnknown, whole } from './offered'
import { afterReady } from './ready'
import { load } from './window-pages'
import type { BrowserWindow } from './windows'

export interface ViewState {
  owner: BrowserWindow | null
  /** Within its window, without the title bar. */
  place: Electron.Rectangle
  grows: Electron.AutoResizeOptions
  background: string
}

/**
 * A page that lies over part of a window and can go to another one without being loaded anew. Electron 22 has nothing that
 * ends it, so it stays for as long as the program.
 */
export class BrowserView implements Offered<BrowserView, Electron.BrowserView, 'webContents'> {
  readonly webContents: WebContents;
  [own]: ViewState

  constructor({ webPreferences = {} }: Electron.BrowserViewConstructorOptions = {}) {
    afterReady('Cannot create BrowserView before app is ready')
    this[own] = { owner: null, place: { x: 0, y: 0, width: 0, height: 0 }, grows: {}, background: 'transparent' }
    const contents: WebContents = new WebContents(
      {
        id: newNumber(),
        load: (address) => load(contents, address),
        changed: () => viewChanged(guarded),
      },
      webPreferences,
    )
    this.webContents = contents
    const guarded = refuseUnknown<BrowserView>('BrowserView', this)
    views.add(guarded)
    viewChanged(guarded)
    // biome-ignore lint/correctness/noConstructorReturn: whoever uses the view gets the guarded one.
    return guarded
  }

  getBounds() {
    return { ...this[own].place }
  }
  setBounds(bounds: Electron.Rectangle) {
    const { x, y, width, height } = bounds
    this[own].place = whole({ x, y, width, height })
    this.webContents[own].host.changed()
  }
  setAutoResize(grows: Electron.AutoResizeOptions) {
    this[own].grows = grows
  }
  setBackgroundColor(color: string) {
    this[own].background = color
    this.webContents[own].host.changed()
  }
}

/** Lays the view over the window `owner`, which takes it from any other window; `null` takes it away from all. */
export function attach(view: BrowserView, owner: BrowserWindow | null) {
  view[own].owner = owner
  viewChanged(view)
}

/** Resizes the views over a window whose size has changed by `width` and `height`. */
export function growViews(owner: BrowserWindow, width: number, height: number) {
  for (const view of views) {
    const { owner: window, grows, place } = view[own]
    if (window !== owner) continue
    const grown = { width: place.width + (grows.width ? width : 0), height: place.height + (grows.height ? height : 0) }
    view.setBounds({ ...place, width: Math.max(0, grown.width), height: Math.max(0, grown.height) })
  }
}
