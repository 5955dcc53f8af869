import { existsSync, readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type * as Electron from 'electron'
import type { WindowLook } from '../wire'
import { beginLoad, destroyContents, failLoad, own, pageName, WebContents } from './contents'
import { displayMatching, onDisplaysChanged, primary } from './displays'
import { iconAddress } from './images'
import { cancellable, gone, type Offered, ShellObject } from './offered'
import { link } from './screen-link'

type Level = Parameters<Electron.BrowserWindow['setAlwaysOnTop']>[1]

interface WindowState {
  /** Where it is when it fills nothing. */
  place: Electron.Rectangle
  fill: '' | 'maximized' | 'fullscreen' | 'kiosk'
  shown: boolean
  minimized: boolean
  everHidden: boolean
  /** 0: among the others; 1: above them; 2: above the taskbar too. */
  tier: 0 | 1 | 2
  sublevel: number
  options: Electron.BrowserWindowConstructorOptions
  title: string
  icon: string
  opacity: number
  mouse: WindowLook['mouse']
  parent: BrowserWindow | null
  /** Asked to close and waiting for its page. */
  closing: boolean
  announced: boolean
}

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
const windows = new Map<number, BrowserWindow>()
/** From the lowest to the highest, levels left aside. */
let order: BrowserWindow[] = []
let focused: BrowserWindow | null = null
let nextId = 1

export class BrowserWindow
  extends ShellObject
  implements Offered<BrowserWindow, Electron.BrowserWindow, 'webContents' | 'getParentWindow' | 'getChildWindows'>
{
  readonly id: number
  readonly webContents: WebContents;
  [own]: WindowState

  static getAllWindows = () => [...windows.values()]
  static getFocusedWindow = () => focused
  static fromId = (id: number) => windows.get(id) ?? null
  static fromWebContents = (contents: { id: number }) => windows.get(contents.id) ?? null

  constructor(options: Electron.BrowserWindowConstructorOptions = {}) {
    super('BrowserWindow', events)
    this.id = nextId++
    const { workArea } = primary()
    const { width = 800, height = 600 } = options
    const { x = workArea.x + Math.round((workArea.width - width) / 2), y = workArea.y + Math.round((workArea.height - height) / 2) } =
      options
    this[own] = {
      place: whole({ x, y, width, height }),
      fill: options.kiosk ? 'kiosk' : options.fullscreen ? 'fullscreen' : '',
      shown: false,
      minimized: false,
      everHidden: false,
      tier: options.alwaysOnTop ? 1 : 0,
      sublevel: 0,
      options: { ...options },
      title: options.title ?? '',
      icon: iconAddress(options.icon),
      opacity: options.opacity ?? 1,
      mouse: 'taken',
      parent: (options.parent as unknown as BrowserWindow) ?? null,
      closing: false,
      announced: false,
    }
    this.webContents = new WebContents(
      {
        id: this.id,
        load: (address) => load(this, address),
        close: () => this.close(),
        changed: () => changed(this),
      },
      options.webPreferences ?? {},
    )
    this.webContents.on('newListener', (name) => {
      if (name === 'console-message' || name === 'before-input-event') changed(this)
    })
    this.webContents.on('did-finish-load', () => {
      if (!this[own].shown && !this[own].announced) setImmediate(() => this.emit('ready-to-show'))
      this[own].announced = true
    })
    windows.set(this.id, this)
    order.push(this)
    windowEvents.created(this)
    changed(this)
    if (options.show !== false) this.show()
  }

  isDestroyed() {
    return this[gone]
  }

  // Loading

  loadURL(address: string) {
    return load(this, address)
  }
  loadFile(path: string, { query, search, hash }: Electron.LoadFileOptions = {}) {
    const address = pathToFileURL(resolve(path))
    if (query) address.search = new URLSearchParams(query).toString()
    if (search) address.search = search
    if (hash) address.hash = hash
    return load(this, address.href)
  }
  reload() {
    this.webContents.reload()
  }

  // Showing

  show() {
    reveal(this)
    this.focus()
  }
  showInactive() {
    reveal(this)
  }
  hide() {
    if (!this[own].shown) return
    this[own].shown = false
    this[own].everHidden = true
    changed(this)
    if (focused === this) focusNext()
    this.emit('hide')
  }
  isVisible() {
    return this[own].shown
  }
  focus() {
    const { shown, minimized, options } = this[own]
    if (!shown || minimized) return
    this.moveTop()
    if (options.focusable !== false) focusOn(this)
  }
  blur() {
    if (focused === this) focusOn(null)
  }
  isFocused() {
    return focused === this
  }
  minimize() {
    if (this[own].minimized) return
    this[own].minimized = true
    changed(this)
    if (focused === this) focusNext()
    // Whoever prevents this event in Electron still finds the window minimised.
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
      this.focus()
    } else if (this[own].fill === 'maximized') this.unmaximize()
  }
  maximize() {
    if (!this[own].shown) this.show()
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
  setFullScreen(on: boolean) {
    if (this.isFullScreen() === on) return
    fill(this, on ? 'fullscreen' : '')
    this.emit(on ? 'enter-full-screen' : 'leave-full-screen')
  }
  isFullScreen() {
    return this[own].fill === 'fullscreen' || this[own].fill === 'kiosk'
  }
  setKiosk(on: boolean) {
    if (this.isKiosk() !== on) fill(this, on ? 'kiosk' : '')
  }
  isKiosk() {
    return this[own].fill === 'kiosk'
  }

  // Place

  getBounds() {
    return boundsOf(this)
  }
  getNormalBounds() {
    return { ...this[own].place }
  }
  setBounds(bounds: Partial<Electron.Rectangle>) {
    place(this, whole({ ...boundsOf(this), ...bounds }))
  }
  getContentBounds() {
    return boundsOf(this)
  }
  getPosition() {
    const { x, y } = boundsOf(this)
    return [x, y]
  }
  setPosition(x: number, y: number) {
    this.setBounds({ x, y })
  }
  getSize() {
    const { width, height } = boundsOf(this)
    return [width, height]
  }
  setSize(width: number, height: number) {
    this.setBounds({ width, height })
  }
  center() {
    const { width, height } = boundsOf(this)
    const { workArea } = displayMatching(boundsOf(this))
    this.setPosition(workArea.x + Math.round((workArea.width - width) / 2), workArea.y + Math.round((workArea.height - height) / 2))
  }
  setMinimumSize(minWidth: number, minHeight: number) {
    setOptions(this, { minWidth, minHeight })
  }
  getMinimumSize() {
    const { minWidth = 0, minHeight = 0 } = this[own].options
    return [minWidth, minHeight]
  }

  // Stacking

  moveTop() {
    order = order.filter((window) => window !== this)
    order.push(this)
    stackChanged()
  }
  setAlwaysOnTop(on: boolean, level: Level = 'floating', sublevel = 0) {
    const before = this[own].tier
    this[own].tier = !on ? 0 : level === 'screen-saver' || level === 'pop-up-menu' ? 2 : 1
    this[own].sublevel = on ? sublevel : 0
    if (on) this.moveTop()
    else stackChanged()
    if (before > 0 !== on) this.emit('always-on-top-changed', cancellable(), on)
  }
  isAlwaysOnTop() {
    return this[own].tier > 0
  }
  /** The classroom's screen has one workspace. */
  setVisibleOnAllWorkspaces(_visible: boolean, _options?: Electron.VisibleOnAllWorkspacesOptions) {}
  getParentWindow() {
    return this[own].parent
  }
  setParentWindow(parent: Electron.BrowserWindow | null) {
    this[own].parent = parent as unknown as BrowserWindow | null
    stackChanged()
  }
  getChildWindows() {
    return order.filter((window) => window[own].parent === this)
  }

  // Appearance and what the user may do

  getTitle() {
    return this[own].title
  }
  setTitle(title: string) {
    this[own].title = title
    changed(this)
  }
  setIcon(icon: Electron.NativeImage | string) {
    this[own].icon = iconAddress(icon)
    changed(this)
  }
  setBackgroundColor(backgroundColor: string) {
    setOptions(this, { backgroundColor })
  }
  setOpacity(opacity: number) {
    this[own].opacity = opacity
    changed(this)
  }
  getOpacity() {
    return this[own].opacity
  }
  setHasShadow(hasShadow: boolean) {
    setOptions(this, { hasShadow })
  }
  setSkipTaskbar(skipTaskbar: boolean) {
    setOptions(this, { skipTaskbar })
  }
  setIgnoreMouseEvents(ignore: boolean, { forward }: Electron.IgnoreMouseEventsOptions = {}) {
    this[own].mouse = !ignore ? 'taken' : forward ? 'watched' : 'passed'
    changed(this)
  }
  setResizable(resizable: boolean) {
    setOptions(this, { resizable })
  }
  isResizable() {
    return this[own].options.resizable !== false
  }
  setMovable(movable: boolean) {
    setOptions(this, { movable })
  }
  isMovable() {
    return this[own].options.movable !== false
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
  setFullScreenable(fullscreenable: boolean) {
    setOptions(this, { fullscreenable })
  }
  isFullScreenable() {
    return this[own].options.fullscreenable !== false
  }
  setClosable(closable: boolean) {
    setOptions(this, { closable })
  }
  isClosable() {
    return this[own].options.closable !== false
  }
  setFocusable(focusable: boolean) {
    setOptions(this, { focusable })
  }
  isFocusable() {
    return this[own].options.focusable !== false
  }
  /** There are no menu bars on this screen. */
  removeMenu() {}
  setMenuBarVisibility(_visible: boolean) {}
  setAutoHideMenuBar(_hide: boolean) {}

  // Closing

  /** As on Windows, a window that is not closable stays, whoever asks. */
  close() {
    if (this[own].closing) return
    if (!this.isClosable()) return windowEvents.kept()
    const event = cancellable()
    this.emit('close', event)
    if (this[gone]) return
    if (event.defaultPrevented) return windowEvents.kept()
    this[own].closing = true
    if (link.isConnected()) link.tell('close', this.id, false)
    else setImmediate(() => !this[gone] && this.destroy())
  }
  destroy() {
    if (this[gone]) return
    for (const child of this.getChildWindows()) child.destroy()
    windows.delete(this.id)
    order = order.filter((window) => window !== this)
    dirty.delete(this)
    link.tell('close', this.id, true)
    const wasFocused = focused === this
    if (wasFocused) focused = null
    const { webContents } = this
    this[gone] = true
    destroyContents(webContents)
    this.emit('closed')
    if (wasFocused) focusNext()
    stackChanged()
    // It may have been modal.
    const { parent } = this[own]
    if (parent) changed(parent)
    windowEvents.closed()
  }
}

// What the windows look like, gathered until something else is said or the running code has ended.

const dirty = new Set<BrowserWindow>()
const knownPreloads = new Set<string>()
let stackIsNew = false
let flushing = false

function changed(window: BrowserWindow) {
  if (window[gone]) return
  dirty.add(window)
  const { parent, options } = window[own]
  if (parent && options.modal && !parent[gone]) dirty.add(parent)
  flushSoon()
}

function stackChanged() {
  stackIsNew = true
  flushSoon()
}

function flushSoon() {
  if (flushing) return
  flushing = true
  queueMicrotask(flush)
}

function flush() {
  flushing = false
  const drawn = [...dirty]
  dirty.clear()
  for (const window of drawn) {
    tellPreload(window.webContents[own].preload)
    link.tell('window', lookOf(window))
  }
  if (!stackIsNew) return
  stackIsNew = false
  const stack = stacked()
  const above = stack.findIndex((window) => tierOf(window) === 2)
  link.tell(
    'stack',
    stack.map(({ id }) => id),
    above < 0 ? stack.length : above,
    focused?.id ?? 0,
  )
}
link.onFlush(flush)

function tellPreload(path: string) {
  if (!path || knownPreloads.has(path) || !link.isConnected()) return
  knownPreloads.add(path)
  try {
    link.tell('preload', path, readFileSync(path, 'utf8'))
  } catch (error) {
    console.error(`Unable to load preload script: ${path}`, error)
  }
}

function lookOf(window: BrowserWindow): WindowLook {
  const { options, fill, shown, minimized, everHidden, title, icon, opacity, mouse } = window[own]
  const contents = window.webContents
  const page = contents[own]
  return {
    id: window.id,
    bounds: boundsOf(window),
    shown: shown && !minimized,
    // A page that was never shown believes itself visible, as under Electron.
    pageVisible: !page.throttled || !(minimized || (everHidden && !shown)),
    frame: options.frame !== false && options.titleBarStyle !== 'hidden' && !window.isFullScreen(),
    title,
    icon,
    background: options.backgroundColor ?? (options.transparent ? 'transparent' : '#fff'),
    opacity,
    shadow: options.hasShadow !== false && !options.transparent && !fill,
    movable: window.isMovable(),
    resizable: window.isResizable(),
    minimizable: window.isMinimizable(),
    maximizable: window.isMaximizable(),
    closable: window.isClosable(),
    filling: fill !== '',
    covering: window.isFullScreen(),
    minWidth: options.minWidth ?? 0,
    minHeight: options.minHeight ?? 0,
    mouse,
    blocked: modalAbove(window) !== undefined,
    taskbar: !options.skipTaskbar && (shown || minimized),
    minimized,
    zoom: page.zoom,
    preload: page.preload,
    preloadInFrames: page.preloadInFrames,
    hearsConsole: contents.listenerCount('console-message') > 0,
    hearsKeys: contents.listenerCount('before-input-event') > 0,
  }
}

function setOptions(window: BrowserWindow, options: Electron.BrowserWindowConstructorOptions) {
  Object.assign(window[own].options, options)
  changed(window)
}

function boundsOf(window: BrowserWindow): Electron.Rectangle {
  const { place, fill } = window[own]
  if (!fill) return { ...place }
  const { bounds, workArea } = displayMatching(place)
  return { ...(fill === 'maximized' ? workArea : bounds) }
}

function fill(window: BrowserWindow, how: WindowState['fill']) {
  const before = boundsOf(window)
  window[own].fill = how
  changed(window)
  tellMoved(window, before)
}

function place(window: BrowserWindow, wanted: Electron.Rectangle) {
  const before = boundsOf(window)
  const { minWidth = 0, minHeight = 0, maxWidth = Infinity, maxHeight = Infinity } = window[own].options
  const within = (least: number, most: number, value: number) => Math.max(least, 1, Math.min(most, value))
  window[own].place = { ...wanted, width: within(minWidth, maxWidth, wanted.width), height: within(minHeight, maxHeight, wanted.height) }
  changed(window)
  tellMoved(window, before)
}

function tellMoved(window: BrowserWindow, before: Electron.Rectangle) {
  const { x, y, width, height } = boundsOf(window)
  if (x !== before.x || y !== before.y) {
    window.emit('move')
    window.emit('moved')
  }
  if (width !== before.width || height !== before.height) {
    window.emit('resize')
    window.emit('resized')
  }
}

/** Electron refuses broken pixels only when it runs; better to hear of them here. */
function whole(bounds: Electron.Rectangle): Electron.Rectangle {
  for (const value of Object.values(bounds)) {
    if (!Number.isInteger(value)) throw new TypeError(`Window bounds must be whole numbers: ${JSON.stringify(bounds)}`)
  }
  return bounds
}

// Stacking and focus

function tierOf(window: BrowserWindow): number {
  const { tier, parent } = window[own]
  return parent && !parent[gone] ? Math.max(tier, tierOf(parent)) : tier
}

/** From the lowest to the highest. A window stands right above its parent unless its own level lifts it further. */
function stacked(): BrowserWindow[] {
  const parentOf = ({ [own]: { parent, tier } }: BrowserWindow) => (parent && !parent[gone] && tier <= tierOf(parent) ? parent : null)
  const withChildren = (window: BrowserWindow): BrowserWindow[] => [
    window,
    ...order.filter((child) => parentOf(child) === window).flatMap(withChildren),
  ]
  return order
    .filter((window) => !parentOf(window))
    .sort((one, other) => tierOf(one) - tierOf(other) || one[own].sublevel - other[own].sublevel)
    .flatMap(withChildren)
}

function modalAbove(window: BrowserWindow) {
  return order.find(({ [own]: { parent, options, shown } }) => parent === window && options.modal && shown)
}

function reveal(window: BrowserWindow) {
  const { shown } = window[own]
  window[own].shown = true
  changed(window)
  if (shown) return
  window.moveTop()
  window.emit('show')
}

function focusOn(next: BrowserWindow | null) {
  const before = focused
  if (before === next) return
  focused = next
  stackChanged()
  if (before && !before[gone]) before.emit('blur')
  next?.emit('focus')
}

function focusNext() {
  const usable = stacked().filter(({ [own]: { shown, minimized, options } }) => shown && !minimized && options.focusable !== false)
  focusOn(usable[usable.length - 1] ?? null)
}

// Loading

function load(window: BrowserWindow, address: string): Promise<void> {
  const contents = window.webContents
  const loaded = beginLoad(contents, address)
  const { serial } = contents[own]
  if (address.startsWith('file:') && !existsSync(fileURLToPath(address))) {
    setImmediate(() => {
      if (contents[own].serial === serial && !window[gone]) failLoad(contents, -6, 'ERR_FILE_NOT_FOUND')
    })
  } else showPage(window)
  return loaded
}

function showPage(window: BrowserWindow) {
  const { address, serial } = window.webContents[own]
  if (!address || !link.isConnected()) return
  let shown = address
  if (address.startsWith('file:')) link.files().serveFolderOf(fileURLToPath(address))
  else if (address.startsWith('data:')) shown = link.files().serveDocument(String(window.id), link.files().toWebWithin(textOfData(address)))
  link.tell('load', window.id, pageName(address), shown, serial)
}

function textOfData(address: string): string {
  const comma = address.indexOf(',')
  const text = decodeURIComponent(address.slice(comma + 1))
  return /;base64$/i.test(address.slice(0, comma)) ? Buffer.from(text, 'base64').toString('utf8') : text
}

/** A page opens a window and may write into it at once, so it waits for this. Answers the window's number. */
link.decide('open', (id: number, address: string, frameName: string, features: string) => {
  const opener = windows.get(id)
  if (!opener) return null
  const url = address || 'about:blank'
  const details = {
    url,
    frameName,
    features,
    disposition: 'new-window',
    referrer: { url: '', policy: 'default' },
  } as Electron.HandlerDetails
  const decision = opener.webContents[own].openHandler(details)
  if (decision.action === 'deny') return null
  const size = (name: string) => Number(new RegExp(`\\b${name}=(\\d+)`).exec(features)?.[1]) || undefined
  const opened = new BrowserWindow({
    width: size('width'),
    height: size('height'),
    webPreferences: opener[own].options.webPreferences,
    ...decision.overrideBrowserWindowOptions,
  })
  opened.loadURL(url).catch((error) => console.error(error))
  return opened.id
})

// The screen: what comes from it

link.hear('hello', () => {
  knownPreloads.clear()
  for (const window of windows.values()) dirty.add(window)
  stackIsNew = true
  flush()
  for (const window of windows.values()) {
    const contents = window.webContents
    if (contents.isCrashed()) link.tell('crash', window.id)
    else {
      contents[own].loading = contents[own].address !== ''
      showPage(window)
    }
  }
})
link.onLeft(() => {
  for (const window of windows.values()) if (window[own].closing) window.destroy()
})
link.hear('closed', (id, agreed) => {
  const window = windows.get(id)
  if (!window) return
  window[own].closing = false
  if (agreed) window.destroy()
  else windowEvents.kept()
})
link.hear('closeRequest', (id) => windows.get(id)?.close())
link.hear('activate', (id) => {
  const window = windows.get(id)
  if (window) (modalAbove(window) ?? window).focus()
})
link.hear('place', (id, bounds) => {
  const window = windows.get(id)
  if (window) place(window, bounds)
})
link.hear('minimize', (id) => windows.get(id)?.minimize())
link.hear('restore', (id) => {
  const window = windows.get(id)
  if (window?.isMinimized()) window.restore()
  else window?.focus()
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

/**
 * Displays that a test plans leave windows where they are. When the browser's own window changes, they keep their
 * place in relation to the work area, as if the classroom had had this screen from the start.
 */
onDisplaysChanged((before) => {
  const { workArea } = primary()
  for (const window of windows.values()) {
    const { place: old } = window[own]
    if (before) {
      const width = Math.min(old.width, workArea.width)
      const height = Math.min(old.height, workArea.height)
      const along = (start: number, room: number, at: number, newStart: number, newRoom: number) =>
        newStart + (room > 0 ? Math.round(((at - start) / room) * newRoom) : 0)
      window[own].place = {
        x: along(before.x, before.width - old.width, old.x, workArea.x, workArea.width - width),
        y: along(before.y, before.height - old.height, old.y, workArea.y, workArea.height - height),
        width,
        height,
      }
    }
    changed(window)
  }
})
