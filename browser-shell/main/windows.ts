import type * as Electron from 'electron'
import { TITLE_BAR } from '../wire'
import { attach, type BrowserView } from './browser-views'
import { contentsOf, destroyContents, own, WebContents } from './contents'
import {
  addWindow,
  changed,
  childrenOf,
  focusedWindow,
  focusNext,
  focusOn,
  goBehindTaskbar,
  isKeyboardElsewhere,
  modalAbove,
  newNumber,
  raise,
  removeWindow,
  views,
  type WindowState,
  windows,
} from './desk'
import { displayMatching, primary } from './displays'
import { iconAddress, readIcon } from './images'
import { cancellable, gone, type Offered, ShellObject, whole } from './offered'
import { afterReady } from './ready'
import { link } from './screen-link'
import { load } from './window-pages'
import { boundsOf, fill, place, placeByHand } from './window-places'

type Level = Parameters<Electron.BrowserWindow['setAlwaysOnTop']>[1]

/** The levels that Electron puts behind the taskbar on Windows. It makes no other difference between levels there. */
const BEHIND_TASKBAR: readonly Level[] = ['floating', 'torn-off-menu', 'modal-panel', 'main-menu', 'status']

/** What the application does about its windows. */
export const windowEvents = {
  created: (_window: BrowserWindow) => {},
  closed: () => {},
  /** A window stays open although it was to close, which ends a quit. */
  kept: () => {},
}

const events = [
  ...['show', 'hide', 'focus', 'blur', 'minimize', 'restore', 'maximize', 'unmaximize', 'enter-full-screen', 'leave-full-screen'],
  ...['move', 'moved', 'resize', 'resized', 'always-on-top-changed', 'page-title-updated', 'ready-to-show', 'close', 'closed'],
]

export class BrowserWindow
  extends ShellObject
  implements Offered<BrowserWindow, Electron.BrowserWindow, 'webContents' | 'addBrowserView' | 'removeBrowserView'>
{
  readonly id: number
  readonly webContents: WebContents;
  [own]: WindowState

  static getAllWindows = () => [...windows.values()]
  static getFocusedWindow = () => focusedWindow()
  /** For a page that lies over a window, returns that window. */
  static fromWebContents = (contents: { id: number }) =>
    windows.get(contents.id) ?? [...views].find(({ webContents }) => webContents.id === contents.id)?.[own].owner ?? null

  constructor(options: Electron.BrowserWindowConstructorOptions = {}) {
    afterReady('Cannot create BrowserWindow before app is ready')
    super('BrowserWindow', events)
    if (options.transparent && options.resizable !== false) refuseResizing()
    this.id = newNumber()
    const { workArea } = primary()
    const { width = 800, height = 600 } = options
    const middle = centred({ width, height }, workArea)
    const { x = middle.x, y = middle.y } = options
    this[own] = {
      place: whole({ x, y, width, height }),
      fill: options.kiosk || options.fullscreen ? 'fullscreen' : '',
      shown: false,
      minimized: false,
      everHidden: false,
      tier: 0,
      isKeptBehindTaskbar: false,
      options: { ...options },
      title: options.title ?? '',
      icon: iconAddress(options.icon as string | undefined),
      mouse: 'taken',
      parent: (options.parent as unknown as BrowserWindow) ?? null,
      hooks: new Map(),
      closing: false,
      hasFirstFrame: false,
    }
    this.webContents = new WebContents(
      {
        id: this.id,
        load: (address) => load(this.webContents, address),
        changed: () => changed(this),
      },
      options.webPreferences ?? {},
    )
    this.webContents.on('newListener', (name) => {
      if (name === 'console-message' || name === 'before-input-event') changed(this)
    })
    addWindow(this)
    if (options.alwaysOnTop) this.setAlwaysOnTop(true)
    try {
      windowEvents.created(this)
    } finally {
      // A listener that throws leaves the constructor without a window, though a blank one stands on the screen.
      if (options.show !== false) this.show()
    }
  }

  isDestroyed() {
    return this[gone]
  }

  // Loading

  loadURL(address: string) {
    return this.webContents.loadURL(address)
  }
  loadFile(path: string, options?: Electron.LoadFileOptions) {
    return this.webContents.loadFile(path, options)
  }
  reload() {
    this.webContents.reload()
  }

  // Showing

  show() {
    const isComingBack = this[own].minimized
    reveal(this)
    if (isComingBack) takeKeyboard(this)
    else this.focus()
  }
  showInactive() {
    reveal(this)
  }
  /**
   * Emits `hide` even when the window is hidden already, as `show` does when it is shown: listeners see for
   * themselves whether anything changed.
   */
  hide() {
    this[own].shown = false
    this[own].everHidden = true
    changed(this)
    if (focusedWindow() === this) focusNext()
    this.emit('hide')
  }
  isVisible() {
    return this[own].shown
  }
  /** Raises the window even when it has the keyboard already, then without an event, and restores a minimised one. */
  focus() {
    const { shown, minimized } = this[own]
    if (!shown) return
    if (minimized) return this.restore()
    if (isKeyboardElsewhere()) return
    raise(this)
    if (this.isFocusable()) focusOn(this)
  }
  isFocused() {
    return focusedWindow() === this
  }
  minimize() {
    if (this[own].minimized) return
    this[own].minimized = true
    changed(this)
    if (focusedWindow() === this) focusNext()
    // In Electron, preventing this event does not keep the window from being minimised.
    this.emit('minimize', cancellable())
  }
  isMinimized() {
    return this[own].minimized
  }
  restore() {
    if (this[own].minimized) {
      this[own].minimized = false
      this[own].shown = true
      changed(this)
      this.emit('restore')
      takeKeyboard(this)
    } else if (this[own].fill === 'maximized') this.unmaximize()
  }
  maximize() {
    if (!this[own].shown) reveal(this)
    if (this[own].fill === 'maximized') return
    fill(this, 'maximized')
    this.emit('maximize')
  }
  unmaximize() {
    if (this[own].fill !== 'maximized') return
    fill(this, '')
    this.emit('unmaximize')
  }
  isMaximized() {
    return this[own].fill === 'maximized'
  }
  /**
   * As on Windows, the event comes before the change, and also when nothing changes. A hidden window is shown when it
   * leaves the full screen, and a transparent one only takes the screen's size.
   */
  setFullScreen(on: boolean) {
    const { options } = this[own]
    if (options.fullscreenable === false) return
    this.emit(on ? 'enter-full-screen' : 'leave-full-screen')
    if (this[gone]) return
    if (options.transparent) return fillByHand(this, on)
    if (this.isFullScreen() === on) return
    if (on) {
      this[own].wasMaximized = this.isMaximized()
      return fill(this, 'fullscreen')
    }
    const { wasMaximized, fixedSize, place } = this[own]
    // A window that cannot be resized keeps the size that it was given last.
    Object.assign(place, fixedSize)
    fill(this, wasMaximized ? 'maximized' : '')
    if (!this[own].shown) appear(this)
    if (wasMaximized) this.emit('maximize')
  }
  isFullScreen() {
    return this[own].fill === 'fullscreen'
  }
  /** On Windows this is only another name for the full screen. */
  setKiosk(on: boolean) {
    this.setFullScreen(on)
  }
  isKiosk() {
    return this.isFullScreen()
  }

  // Place

  getBounds() {
    return boundsOf(this)
  }
  setBounds(bounds: Partial<Electron.Rectangle>) {
    place(this, whole({ ...boundsOf(this), ...bounds }))
    if (this[own].fixedSize) this[own].fixedSize = sizeOf(this[own].place)
  }
  center() {
    const bounds = boundsOf(this)
    this.setBounds(centred(bounds, displayMatching(bounds).workArea))
  }
  getSize() {
    const { width, height } = boundsOf(this)
    return [width, height]
  }
  setSize(width: number, height: number) {
    this.setBounds({ width, height })
  }
  getPosition() {
    const { x, y } = boundsOf(this)
    return [x, y]
  }
  setPosition(x: number, y: number) {
    this.setBounds({ x, y })
  }
  setMinimumSize(minWidth: number, minHeight: number) {
    setOptions(this, whole({ minWidth, minHeight }))
  }
  setMaximumSize(maxWidth: number, maxHeight: number) {
    setOptions(this, whole({ maxWidth, maxHeight }))
  }

  /** Without the title bar. */
  getContentBounds() {
    const { x, y, width, height } = boundsOf(this)
    const { frame, titleBarStyle } = this[own].options
    const hasTitleBar = frame !== false && titleBarStyle !== 'hidden' && !this.isFullScreen()
    const bar = hasTitleBar ? TITLE_BAR : 0
    return { x, y: y + bar, width, height: height - bar }
  }
  getContentSize() {
    const { width, height } = this.getContentBounds()
    return [width, height]
  }

  // Pages that lie over this window's own

  addBrowserView(view: BrowserView) {
    attach(view, this)
  }
  removeBrowserView(view: BrowserView) {
    if (view[own].owner === this) attach(view, null)
  }

  // Stacking

  /** Shows a hidden window, without an event. While another program has the keyboard, it raises nothing. */
  moveTop() {
    if (!this[own].shown) appear(this)
    if (!isKeyboardElsewhere()) raise(this)
  }
  /**
   * Puts the window above all others that are on top, whoever has the keyboard. Switched off, it becomes the highest
   * of those that are not.
   */
  setAlwaysOnTop(on: boolean, level: Level = 'floating') {
    const wasOn = this.isAlwaysOnTop()
    this[own].tier = on ? 2 : 0
    if (on || wasOn) raise(this)
    this[own].isKeptBehindTaskbar = on && BEHIND_TASKBAR.includes(level)
    if (this[own].isKeptBehindTaskbar) goBehindTaskbar(this)
    if (wasOn !== on) this.emit('always-on-top-changed', cancellable(), on)
  }
  isAlwaysOnTop() {
    return this[own].tier > 0
  }
  /** The classroom's screen has one workspace. */
  setVisibleOnAllWorkspaces(_visible: boolean, _options?: Electron.VisibleOnAllWorkspacesOptions) {}

  // Appearance and what the user may do

  getTitle() {
    return this[own].title
  }
  setTitle(title: string) {
    this[own].title = title
    changed(this)
  }
  setIcon(icon: string) {
    this[own].icon = readIcon(icon)
    changed(this)
  }
  setIgnoreMouseEvents(ignore: boolean, { forward }: Electron.IgnoreMouseEventsOptions = {}) {
    this[own].mouse = !ignore ? 'taken' : forward ? 'watched' : 'passed'
    changed(this)
  }
  setResizable(resizable: boolean) {
    if (resizable && this[own].options.transparent) refuseResizing()
    if (resizable) this[own].fixedSize = undefined
    else if (this.isResizable()) this[own].fixedSize = sizeOf(boundsOf(this))
    setOptions(this, { resizable })
  }
  isResizable() {
    return this[own].options.resizable !== false
  }
  setMinimizable(minimizable: boolean) {
    setOptions(this, { minimizable })
  }
  isMinimizable() {
    return this[own].options.minimizable !== false
  }
  setMaximizable(maximizable: boolean) {
    setOptions(this, { maximizable })
  }
  isMaximizable() {
    return this[own].options.maximizable !== false
  }
  setMovable(movable: boolean) {
    setOptions(this, { movable })
  }
  isMovable() {
    return this[own].options.movable !== false
  }
  setFullScreenable(fullscreenable: boolean) {
    setOptions(this, { fullscreenable })
  }
  setFocusable(focusable: boolean) {
    setOptions(this, { focusable })
    if (!focusable && this.isFocused()) focusNext()
  }
  isFocusable() {
    return this[own].options.focusable !== false
  }
  setSkipTaskbar(skipTaskbar: boolean) {
    setOptions(this, { skipTaskbar })
  }
  setOpacity(opacity: number) {
    setOptions(this, { opacity: Math.min(1, Math.max(0, opacity)) })
  }
  getOpacity() {
    return this[own].options.opacity ?? 1
  }
  setBackgroundColor(backgroundColor: string) {
    setOptions(this, { backgroundColor })
  }
  setClosable(closable: boolean) {
    setOptions(this, { closable })
  }
  isClosable() {
    return this[own].options.closable !== false
  }
  /** There are no menu bars on this screen. */
  removeMenu() {}
  setMenuBarVisibility(_visible: boolean) {}

  // Windows' own idea of a window

  /** As wide as on a 64-bit Windows. No program outside of the client knows it. */
  getNativeWindowHandle() {
    const handle = Buffer.alloc(8)
    handle.writeUInt32LE(0x10000 + this.id)
    return handle
  }
  hookWindowMessage(message: number, hear: (wParam: Buffer, lParam: Buffer) => void) {
    this[own].hooks.set(message, hear)
  }
  isWindowMessageHooked(message: number) {
    return this[own].hooks.has(message)
  }
  unhookWindowMessage(message: number) {
    this[own].hooks.delete(message)
  }

  // Closing

  /** As on Windows, a window that is not closable stays, whoever asks. */
  close() {
    if (this[own].closing) return
    if (!this.isClosable()) return windowEvents.kept()
    const event = cancellable()
    this.emit('close', event)
    if (this[gone]) return
    if (event.defaultPrevented) return windowEvents.kept()
    askPage(this)
  }
  destroy() {
    if (this[gone]) return
    for (const child of childrenOf(this)) child.destroy()
    const { webContents } = this
    // The page outlives its window by a moment, in which it still speaks.
    outliving.add(webContents)
    if (link.isConnected()) link.tell('close', this.id, true)
    else setImmediate(endPages)
    // The pages that lay over the window live on.
    for (const view of views) if (view[own].owner === this) attach(view, null)
    this[gone] = true
    removeWindow(this)
    this.emit('closed')
    windowEvents.closed()
  }
}

/**
 * Stricter than Electron, whose documentation only warns: on Windows a transparent window has no edge to resize it
 * by, and may turn opaque.
 */
function refuseResizing(): never {
  throw new TypeError('A transparent window must have resizable: false')
}

const sizeOf = ({ width, height }: Electron.Size): Electron.Size => ({ width, height })

function centred({ width, height }: Electron.Size, { x, y, ...room }: Electron.Rectangle) {
  return { x: x + Math.round((room.width - width) / 2), y: y + Math.round((room.height - height) / 2) }
}

function setOptions(window: BrowserWindow, options: Electron.BrowserWindowConstructorOptions) {
  Object.assign(window[own].options, options)
  changed(window)
}

/** Pages whose windows are gone. */
const outliving = new Set<WebContents>()
function endPages() {
  for (const contents of outliving) destroyContents(contents)
  outliving.clear()
}

/** Asks the window's page whether it may be closed. */
function askPage(window: BrowserWindow) {
  window[own].closing = true
  if (link.isConnected()) link.tell('close', window.id, false)
  else setImmediate(() => !window[gone] && window.destroy())
}

function appear(window: BrowserWindow) {
  window[own].shown = true
  changed(window)
}

/** Gives a window the keyboard because the user has pressed it or it is restored, which Windows always allows. */
function takeKeyboard(window: BrowserWindow) {
  raise(window)
  if (window.isFocusable()) focusOn(window)
}

/** Shows a window, also one that is minimised. */
function reveal(window: BrowserWindow) {
  const { shown, minimized } = window[own]
  if (!shown || minimized) raise(window)
  window[own].minimized = false
  appear(window)
  if (minimized) window.emit('restore')
  window.emit('show')
}

function fillByHand(window: BrowserWindow, on: boolean) {
  const { place: before, placeBefore = before } = window[own]
  window[own].placeBefore = on ? before : undefined
  place(window, on ? displayMatching(before).bounds : placeBefore)
}

/** A page opens a window and may write into it at once, so it waits for this. Answers the window's number. */
link.decide('open', (id: number, address: string, frameName: string, features: string) => {
  const opener = contentsOf(id)
  if (!opener) return null
  const url = address || 'about:blank'
  const details = {
    url,
    frameName,
    features,
    disposition: 'new-window',
    referrer: { url: '', policy: 'default' },
  } as Electron.HandlerDetails
  const decision = opener[own].openHandler(details)
  if (decision.action === 'deny') return null
  const size = (name: string) => Number(new RegExp(`\\b${name}=(\\d+)`).exec(features)?.[1]) || undefined
  const opened = new BrowserWindow({
    width: size('width'),
    height: size('height'),
    webPreferences: windows.get(id)?.[own].options.webPreferences,
    ...decision.overrideBrowserWindowOptions,
  })
  opened.loadURL(url).catch((error) => console.error(error))
  return opened.id
})

// The screen: what comes from it

link.onLeft(() => {
  for (const window of windows.values()) if (window[own].closing) window.destroy()
  endPages()
})
link.hear('removed', (id) => {
  const contents = contentsOf(id)
  if (contents && outliving.delete(contents)) destroyContents(contents)
})
link.hear('closed', (id, agreed) => {
  const window = windows.get(id)
  if (!window) return
  window[own].closing = false
  if (agreed) window.destroy()
  else windowEvents.kept()
})
link.hear('closeRequest', (id) => windows.get(id)?.close())
// The program is not asked.
link.hear('closeByPage', (id) => {
  const window = windows.get(id)
  if (window && !window[own].closing) askPage(window)
})
// A press raises a window only when it also gives the window the keyboard.
link.hear('activate', (id) => {
  const pressed = windows.get(id)
  const window = pressed && (modalAbove(pressed) ?? pressed)
  if (window?.isFocusable() && !window.isFocused()) takeKeyboard(window)
})
link.hear('place', (id, bounds) => {
  const window = windows.get(id)
  if (window) placeByHand(window, bounds)
})
link.hear('minimize', (id) => windows.get(id)?.minimize())
link.hear('restore', (id) => {
  const window = windows.get(id)
  if (window?.isMinimized()) window.restore()
  else if (window) takeKeyboard(window)
})
link.hear('maximize', (id) => {
  const window = windows.get(id)
  if (window?.isMaximized()) window.unmaximize()
  else window?.maximize()
})
link.hear('fullScreen', (id, on) => windows.get(id)?.setFullScreen(on))
link.hear('titled', (id, title) => {
  const window = windows.get(id)
  if (!window) return
  const event = cancellable()
  window.emit('page-title-updated', event, title, true)
  if (!event.defaultPrevented) window.setTitle(title)
})
