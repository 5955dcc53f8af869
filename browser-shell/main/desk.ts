import { readFileSync } from 'node:fs'
import type * as Electron from 'electron'
import { TITLE_BAR, type WindowLook } from '../wire'
import type { BrowserView } from './browser-views'
import { own, type WebContents } from './contents'
import { hasGlass } from './machine'
import { gone } from './offered'
import { link } from './screen-link'
import { boundsOf } from './window-places'
import type { BrowserWindow } from './windows'

// Which windows there are, how they stand, and what the screen is told of them.

export interface WindowState {
  /** Where the window is when it is neither maximised nor on the full screen. */
  place: Electron.Rectangle
  /** Where a transparent window was before it filled the screen. */
  placeBefore?: Electron.Rectangle
  fill: '' | 'maximized' | 'fullscreen'
  wasMaximized?: boolean
  /** The size that a window which is not resizable was given last. */
  fixedSize?: Electron.Size
  shown: boolean
  minimized: boolean
  everHidden: boolean
  /** 0: among the others; 1: above them, and behind the taskbar; 2: above the taskbar too. */
  tier: 0 | 1 | 2
  /** Electron puts it right behind the taskbar each time it gets the keyboard. */
  isKeptBehindTaskbar: boolean
  options: Electron.BrowserWindowConstructorOptions
  title: string
  icon: string
  mouse: WindowLook['mouse']
  parent: BrowserWindow | null
  /** By the number of the message that Windows would send. */
  hooks: Map<number, (wParam: Buffer, lParam: Buffer) => void>
  /** Asked to close and waiting for its page. */
  closing: boolean
  /** The page's first frame is ready and not yet drawn. */
  hasFirstFrame: boolean
}

/** A page that was never shown believes itself visible, as under Electron. */
const isPageVisible = ({ [own]: { minimized, everHidden, shown }, webContents }: BrowserWindow) =>
  !webContents[own].throttled || !(minimized || (everHidden && !shown))

/** Tells that the window is ready to be shown, once its page has drawn. A hidden page draws nothing until it has been shown. */
export function drawFirstFrame(window: BrowserWindow) {
  if (!window[own].hasFirstFrame || !isPageVisible(window)) return
  window[own].hasFirstFrame = false
  setImmediate(() => !window[gone] && window.emit('ready-to-show'))
}

let lastNumber = 0
/** Windows and pages are numbered together. */
export const newNumber = () => ++lastNumber

/** Pages that lie over windows, or over none for now. */
export const views = new Set<BrowserView>()

/** In the order of their creation. */
export const windows = new Map<number, BrowserWindow>()
/** From the lowest to the highest, levels left aside. */
let order: BrowserWindow[] = []
let focused: BrowserWindow | null = null
/** Another program has the keyboard. Windows lets nobody take it from there but the user. */
let isElsewhere = false

export const focusedWindow = () => focused
export const isKeyboardElsewhere = () => isElsewhere

export function leaveKeyboard() {
  focusOn(null)
  isElsewhere = true
}

export const childrenOf = (parent: BrowserWindow) => order.filter((window) => window[own].parent === parent)

export function addWindow(window: BrowserWindow) {
  windows.set(window.id, window)
  order.push(window)
  changed(window)
}

export function removeWindow(window: BrowserWindow) {
  windows.delete(window.id)
  order = order.filter((other) => other !== window)
  dirty.delete(window)
  if (focused === window) focusNext()
  stackChanged()
  // A modal window gives its parent back when it closes.
  const { parent } = window[own]
  if (parent) changed(parent)
}

/** Raises a window together with its parent, which it stands upon. */
export function raise(window: BrowserWindow) {
  const { parent, tier } = window[own]
  if (parent && !parent[gone]) raise(parent)
  if (tier === 1) window[own].tier = 2
  order = order.filter((other) => other !== window)
  order.push(window)
  stackChanged()
}

/** While another window fills the screen, the taskbar lies below all windows. A window that goes behind it then is no longer on top. */
export function goBehindTaskbar(window: BrowserWindow) {
  const isTaskbarDown = order.some((other) => other !== window && isUp(other) && other.isFullScreen())
  window[own].tier = isTaskbarDown ? 0 : 1
  const others = order.filter((other) => other !== window)
  order = isTaskbarDown ? [window, ...others] : [...others, window]
  stackChanged()
}

const isUp = ({ [own]: { shown, minimized } }: BrowserWindow) => shown && !minimized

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
    .sort((one, other) => tierOf(one) - tierOf(other))
    .flatMap(withChildren)
}

export function modalAbove(window: BrowserWindow) {
  return order.find(({ [own]: { parent, options, shown } }) => parent === window && options.modal && shown)
}

export function focusOn(next: BrowserWindow | null) {
  const before = focused
  if (next) isElsewhere = false
  if (before === next) return
  focused = next
  stackChanged()
  if (next?.[own].isKeptBehindTaskbar) goBehindTaskbar(next)
  if (before && !before[gone]) before.emit('blur')
  next?.emit('focus')
}

export function focusNext() {
  const usable = stacked().filter((window) => isUp(window) && window.isFocusable())
  focusOn(usable[usable.length - 1] ?? null)
}

// Changes of how the windows look are gathered, and told to the screen before any other message or once the running code has ended.

const dirty = new Set<BrowserWindow>()
const dirtyViews = new Set<BrowserView>()
const knownPreloads = new Set<string>()
let stackIsNew = false
let flushing = false

export function changed(window: BrowserWindow) {
  if (window[gone]) return
  dirty.add(window)
  for (const view of views) if (view[own].owner === window) dirtyViews.add(view)
  drawFirstFrame(window)
  const { parent, options } = window[own]
  if (parent && options.modal && !parent[gone]) dirty.add(parent)
  flushSoon()
}

export function viewChanged(view: BrowserView) {
  if (view.webContents[gone]) return
  dirtyViews.add(view)
  flushSoon()
}

export function stackChanged() {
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
  const laid = [...dirtyViews].filter(({ webContents }) => !webContents[gone])
  dirtyViews.clear()
  for (const view of laid) {
    tellPreload(view.webContents[own].preload)
    link.tell('window', lookOfView(view))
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
  const { options, fill, shown, minimized, title, icon, mouse } = window[own]
  return {
    id: window.id,
    within: 0,
    bounds: boundsOf(window),
    shown: shown && !minimized,
    pageVisible: isPageVisible(window),
    frame: options.frame !== false && options.titleBarStyle !== 'hidden' && !window.isFullScreen(),
    title,
    icon,
    background: options.backgroundColor ?? (!options.transparent ? '#fff' : hasGlass ? 'transparent' : '#000'),
    opacity: options.opacity ?? 1,
    shadow: options.hasShadow !== false && !options.transparent && !fill,
    movable: options.movable !== false,
    resizable: window.isResizable(),
    minimizable: window.isMinimizable(),
    maximizable: window.isMaximizable(),
    closable: window.isClosable(),
    filling: fill !== '',
    covering: window.isFullScreen(),
    behindIcons: options.type === 'desktop',
    minWidth: options.minWidth ?? 0,
    minHeight: options.minHeight ?? 0,
    mouse,
    blocked: modalAbove(window) !== undefined,
    taskbar: !options.skipTaskbar && shown,
    minimized,
    ...pageLook(window.webContents),
  }
}

const pageLook = (contents: WebContents) => ({
  zoom: contents[own].zoom,
  preload: contents[own].preload,
  preloadInFrames: contents[own].preloadInFrames,
  hearsConsole: contents.listenerCount('console-message') > 0,
  hearsKeys: contents.listenerCount('before-input-event') > 0,
})

function lookOfView({ webContents, [own]: { owner, place, background } }: BrowserView): WindowLook {
  const around = owner && lookOf(owner)
  const { x = 0, y = 0 } = around?.bounds ?? {}
  const never = { frame: false, shadow: false, movable: false, resizable: false, minimizable: false, maximizable: false, closable: false }
  return {
    ...never,
    id: webContents.id,
    within: owner?.id ?? 0,
    bounds: { ...place, x: x + place.x, y: y + place.y + (around?.frame ? TITLE_BAR : 0) },
    shown: around?.shown ?? false,
    pageVisible: !webContents[own].throttled || (around?.pageVisible ?? false),
    title: '',
    icon: '',
    background,
    opacity: around?.opacity ?? 1,
    filling: true,
    covering: false,
    behindIcons: around?.behindIcons ?? false,
    minWidth: 0,
    minHeight: 0,
    mouse: around?.mouse ?? 'taken',
    blocked: around?.blocked ?? false,
    taskbar: false,
    minimized: false,
    ...pageLook(webContents),
  }
}

link.hear('hello', () => {
  knownPreloads.clear()
  for (const window of windows.values()) dirty.add(window)
  for (const view of views) dirtyViews.add(view)
  stackIsNew = true
  flush()
})
