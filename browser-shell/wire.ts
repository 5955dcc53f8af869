import type { Rectangle } from 'electron'

// What the main process and the screen page say to each other over their one WebSocket, in order.

/** How many pixels high the screen draws a title bar. */
export const TITLE_BAR = 32

/** A window as the screen draws it, or a page that lies over one. */
export interface WindowLook {
  id: number
  /** The window that a page lies over; 0 for windows. */
  within: number
  bounds: Rectangle
  /** While it is false, the window stays alive at its full size. */
  shown: boolean
  /** What its page is told of its visibility. */
  pageVisible: boolean
  frame: boolean
  title: string
  icon: string
  background: string
  opacity: number
  shadow: boolean
  movable: boolean
  resizable: boolean
  minimizable: boolean
  maximizable: boolean
  closable: boolean
  /** Fills its display or work area, so that nobody can move it. */
  filling: boolean
  covering: boolean
  /** Part of the desktop, below all that stands on it. */
  behindIcons: boolean
  minWidth: number
  minHeight: number
  mouse: 'taken' | 'passed' | 'watched'
  /** A modal window above it has to be answered first. */
  blocked: boolean
  taskbar: boolean
  minimized: boolean
  zoom: number
  /** The preload script's path; its text was sent before. */
  preload: string
  preloadInFrames: boolean
  hearsConsole: boolean
  hearsKeys: boolean
}

export interface DisplayLook {
  bounds: Rectangle
  workArea: Rectangle
}

export interface MenuEntry {
  /** The place of each menu entry on the way to this one, and its own place last. */
  path: number[]
  kind: 'normal' | 'separator' | 'submenu' | 'checkbox' | 'radio'
  label: string
  enabled: boolean
  checked: boolean
  entries: MenuEntry[]
}

export interface TrayLook {
  id: number
  icon: string
  tooltip: string
  menu: MenuEntry[] | null
}

export type TrayEvent = 'click' | 'double-click' | 'right-click'

export interface MessageBox {
  kind: 'message'
  type: string
  title: string
  message: string
  detail: string
  buttons: string[]
  defaultId: number
  cancelId: number
  checkbox: string
  checked: boolean
}

export interface FileBox {
  kind: 'open' | 'save'
  title: string
  folder: string
  name: string
  button: string
  chooseFolders: boolean
  several: boolean
  /** Without their dot; empty for all. */
  extensions: string[]
}

export type DialogAnswer = { button: number; checked: boolean } | { paths: string[] }

/** What a dialog answers that nobody answered. */
export const refusal = (box: MessageBox | FileBox): DialogAnswer =>
  box.kind === 'message' ? { button: box.cancelId, checked: false } : { paths: [] }

export interface FolderEntry {
  name: string
  folder: boolean
}

/** From the main process to the screen. */
export type ToScreen = {
  displays(displays: DisplayLook[], followsViewport: boolean): void
  clock(ahead: number): void
  preload(path: string, source: string): void
  window(look: WindowLook): void
  /** From the lowest to the highest; those from `aboveTaskbar` on stand in front of the taskbar. */
  stack(ids: number[], aboveTaskbar: number, focused: number): void
  /** The page is seen, and said to be painted, `paintsLate` milliseconds late. */
  load(window: number, page: string, address: string, serial: number, paintsLate: number): void
  /** Runs the page's closing handlers; `force` asks nobody. */
  close(window: number, force: boolean): void
  crash(window: number): void
  /** Its page gets the keyboard. */
  focus(window: number): void
  push(frame: number, channel: string, args: unknown[]): void
  answer(frame: number, call: number, failure: string | null, value: unknown): void
  /** `byHand`: as if somebody had just pressed there. */
  run(frame: number, call: number, code: string, byHand: boolean): void
  tray(look: TrayLook): void
  trayGone(id: number): void
  balloon(title: string, text: string): void
  dialog(id: number, parent: number, box: MessageBox | FileBox): void
  dialogGone(id: number): void
  folder(dialog: number, path: string, entries: FolderEntry[]): void
  /** What the program asked of the PC, which nobody here carries out. */
  note(text: string): void
}

/** From the screen to the main process. */
export type ToMain = {
  /** A screen has come; it knows nothing yet. */
  hello(width: number, height: number): void
  viewport(width: number, height: number): void
  frame(window: number, frame: number, parent: number, address: string): void
  frameGone(window: number, frame: number): void
  ask(window: number, frame: number, address: string, call: number, channel: string, args: unknown[]): void
  tell(window: number, frame: number, address: string, channel: string, args: unknown[]): void
  ran(call: number, failure: string | null, value: unknown): void
  domReady(window: number, serial: number): void
  loaded(window: number, serial: number): void
  painted(window: number, serial: number): void
  titled(window: number, title: string): void
  console(window: number, level: number, text: string, line: number, source: string): void
  navigate(window: number, address: string): void
  closeRequest(window: number): void
  /** A page closes its own window. */
  closeByPage(window: number): void
  /** Tells that a window is gone, after all that the pages in it have said. */
  removed(window: number): void
  /** Whether the page let itself be closed. */
  closed(window: number, agreed: boolean): void
  activate(window: number): void
  place(window: number, bounds: Rectangle): void
  minimize(window: number): void
  /** From the taskbar. */
  restore(window: number): void
  /** Maximises a window, or gives a maximised one its size back. */
  maximize(window: number): void
  fullScreen(window: number, on: boolean): void
  pointer(x: number, y: number): void
  trayEvent(tray: number, event: TrayEvent): void
  trayMenu(tray: number, path: number[]): void
  answered(dialog: number, answer: DialogAnswer): void
  browse(dialog: number, path: string): void
}

type Message<Calls> = { [Name in keyof Calls]: Calls[Name] extends (...said: infer Said) => void ? [Name, ...Said] : never }[keyof Calls]
export type ScreenMessage = Message<ToScreen>
export type MainMessage = Message<ToMain>

/** Marks what JSON does not know; no ordinary record has such a key. */
const mark = '\u0001'
const markWritten = '"\\u0001"'
type Marked = { [mark]: string; value?: string | number }

/** Messages are copied between processes: dates, bytes and `undefined` arrive as they were, functions are refused. */
export function encode(message: unknown, text: (text: string) => string = (same) => same): string {
  return JSON.stringify(message, function (this: Record<string, unknown>, key, seen) {
    // JSON has already turned dates and buffers into something else here.
    const value = this[key]
    switch (typeof value) {
      case 'string':
        return text(value)
      case 'number':
        return Number.isFinite(value) ? value : { [mark]: 'number', value: String(value) }
      case 'undefined':
        return Array.isArray(this) ? { [mark]: 'undefined' } : undefined
      case 'function':
      case 'symbol':
        throw new Error('An object could not be cloned.')
      case 'object':
        if (value instanceof Date) return { [mark]: 'Date', value: value.getTime() }
        if (value instanceof ArrayBuffer) return { [mark]: 'ArrayBuffer', value: toBase64(new Uint8Array(value)) }
        if (ArrayBuffer.isView(value)) {
          const name = value.constructor.name === 'Buffer' ? 'Uint8Array' : value.constructor.name
          return { [mark]: name, value: toBase64(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)) }
        }
        if (value instanceof Map || value instanceof Set) throw new Error('browser-shell carries no Map or Set')
    }
    return seen
  })
}

export function decode(written: string, text?: { where: string; change: (text: string) => string }): unknown {
  if (!written.includes(markWritten) && !(text && written.includes(text.where))) return JSON.parse(written)
  return JSON.parse(written, (_key, value) => {
    if (typeof value === 'string') return text ? text.change(value) : value
    return value && typeof value === 'object' && mark in value ? unmark(value) : value
  })
}

function unmark(marked: Marked): unknown {
  const { [mark]: kind, value } = marked
  if (kind === 'undefined') return undefined
  if (kind === 'number') return Number(value)
  if (kind === 'Date') return new Date(value as number)
  const { buffer } = fromBase64(value as string)
  if (kind === 'ArrayBuffer') return buffer
  const Kind = (globalThis as unknown as Record<string, new (buffer: ArrayBufferLike) => unknown>)[kind]
  if (!Kind) throw new Error(`No ${kind} here`)
  return new Kind(buffer)
}

// Node.js has a faster way than browsers. Files travel here too, in thousands of pieces.
type NodeBytes = { from(bytes: ArrayBufferLike | string, ...more: unknown[]): Uint8Array & { toString(encoding: string): string } }
const { Buffer } = globalThis as unknown as { Buffer?: NodeBytes }

function toBase64(bytes: Uint8Array): string {
  if (Buffer) return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
  let text = ''
  // A call takes only so many arguments.
  for (let start = 0; start < bytes.length; start += 8192) text += String.fromCharCode(...bytes.subarray(start, start + 8192))
  return btoa(text)
}

function fromBase64(written: string): Uint8Array {
  // Copied, since small ones lie in memory that they share.
  if (Buffer) return new Uint8Array(Buffer.from(written, 'base64'))
  const text = atob(written)
  const bytes = new Uint8Array(text.length)
  for (let at = 0; at < text.length; at++) bytes[at] = text.charCodeAt(at)
  return bytes
}
