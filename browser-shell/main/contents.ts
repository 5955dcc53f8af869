import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type * as Electron from 'electron'
import { cancellable, gone, type Offered, refuseUnknown, ShellObject } from './offered'
import { link } from './screen-link'

/** What a page's window does for it. */
export interface Host {
  id: number
  load(address: string): Promise<void>
  /** Something about the page changed that the screen draws. */
  changed(): void
}

/** The key under which the shell keeps its own state in an object that the client uses. */
export const own = Symbol('own')

type OpenHandler = (details: Electron.HandlerDetails) => { action: 'deny' } | { action: 'allow'; overrideBrowserWindowOptions?: object }

interface PageState {
  host: Host
  address: string
  serial: number
  loading: boolean
  crashed: boolean
  zoom: number
  firstZoom: number
  throttled: boolean
  preload: string
  preloadInFrames: boolean
  openHandler: OpenHandler
  /** By the number the screen gave them; the page itself is `mainFrame`. */
  frames: Map<number, WebFrameMain>
  settle: ((failure?: Error) => void) | undefined
}

const events = [
  ...['did-start-loading', 'dom-ready', 'did-finish-load', 'did-fail-load', 'did-stop-loading', 'will-navigate', 'did-frame-navigate'],
  ...['before-input-event', 'console-message', 'render-process-gone', 'destroyed'],
]
const all = new Map<number, WebContents>()

/** A frame under its `file:` address, by which the client checks who has sent a message. */
export class WebFrameMain implements Offered<WebFrameMain, Electron.WebFrameMain, 'parent' | 'top' | 'frames' | 'framesInSubtree'> {
  /** The screen's number for it; zero until the page has come. */
  [own]: number;
  /** The frame was left, or its page has crashed. */
  [gone] = false
  url = ''
  parent: WebFrameMain | null
  /** The frames right inside this one. */
  frames: WebFrameMain[] = []
  constructor(frame: number, parent: WebFrameMain | null) {
    this[own] = frame
    this.parent = parent
    // biome-ignore lint/correctness/noConstructorReturn: whoever uses the frame gets the guarded one.
    return refuseUnknown('WebFrameMain', this, () => {
      if (this[gone]) throw new Error('Render frame was disposed before WebFrameMain could be accessed')
    })
  }
  get top(): WebFrameMain {
    return this.parent ? this.parent.top : this
  }
  /** This frame and all frames in it. */
  get framesInSubtree(): WebFrameMain[] {
    return [this, ...this.frames.flatMap((frame) => frame.framesInSubtree)]
  }
  send(channel: string, ...args: unknown[]) {
    if (this[own]) link.tell('push', this[own], channel, args)
  }
  /** Together with `routingId`, this tells the frame from all others. */
  get processId() {
    return 1
  }
  get routingId() {
    return this[own]
  }
  executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    const frame = this[own]
    const contents = [...all.values()].find((one) => one[own].frames.has(frame))
    if (!frame || !contents) return Promise.reject(new Error('Render frame was disposed before WebFrameMain could be accessed'))
    return run(contents.id, frame, code, userGesture)
  }
}

export class WebContents extends ShellObject implements Offered<WebContents, Electron.WebContents, 'mainFrame'> {
  readonly id: number
  readonly mainFrame: WebFrameMain;
  [own]: PageState

  constructor(host: Host, preferences: Electron.WebPreferences) {
    super('WebContents', events)
    this.id = host.id
    this.mainFrame = new WebFrameMain(0, null)
    this[own] = {
      host,
      address: '',
      serial: 0,
      loading: false,
      crashed: false,
      zoom: preferences.zoomFactor ?? 1,
      firstZoom: preferences.zoomFactor ?? 1,
      throttled: preferences.backgroundThrottling ?? true,
      preload: preferences.preload ?? '',
      preloadInFrames: preferences.nodeIntegrationInSubFrames ?? false,
      openHandler: () => ({ action: 'allow' }),
      frames: new Map(),
      settle: undefined,
    }
    all.set(this.id, this)
  }

  isDestroyed() {
    return this[gone]
  }
  isLoadingMainFrame() {
    return this[own].loading
  }
  loadURL(address: string) {
    return this[own].host.load(address)
  }
  loadFile(path: string, { query, search, hash }: Electron.LoadFileOptions = {}) {
    const address = pathToFileURL(resolve(path))
    if (query) address.search = new URLSearchParams(query).toString()
    if (search) address.search = search
    if (hash) address.hash = hash
    return this.loadURL(address.href)
  }
  getURL() {
    return (!this.mainFrame[gone] && this.mainFrame.url) || this[own].address
  }
  send(channel: string, ...args: unknown[]) {
    this.mainFrame.send(channel, ...args)
  }
  reload() {
    // Whoever wants to know how the load ends listens to its events.
    this[own].host.load(this.getURL()).catch(() => {})
  }

  /** Waits for the load that is under way, as Electron does. */
  async executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    if (this[own].loading || !this[own].address) await new Promise<void>((resolve) => this.once('did-stop-loading', () => resolve()))
    if (this[gone]) throw new Error('Object has been destroyed')
    return run(this.id, this.mainFrame[own], code, userGesture)
  }
  setZoomFactor(factor: number) {
    if (!(factor > 0)) throw new Error("'zoomFactor' must be a double greater than 0.0")
    const { address } = this[own]
    // A factor that is set before there is a page is forgotten.
    if (!this.mainFrame[own]) return
    zooms.set(address, factor)
    for (const { [own]: page } of all.values()) if (page.address === address) scale(page)
  }
  getZoomFactor() {
    return this[own].zoom
  }
  /** Gives the page the keyboard, within the window that has it. */
  focus() {
    link.tell('focus', this.id)
  }
  setWindowOpenHandler(handler: OpenHandler) {
    this[own].openHandler = handler
  }
}

/** The zoom factors by address: the browser keeps one for all windows that show the same page. */
const zooms = new Map<string, number>()

function scale(page: PageState) {
  page.zoom = zooms.get(page.address) ?? page.firstZoom
  page.host.changed()
}

let nextCall = 1
const running = new Map<number, { window: number; resolve(value: unknown): void; reject(error: Error): void }>()

function run(window: number, frame: number, code: string, byHand: boolean): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const call = nextCall++
    running.set(call, { window, resolve, reject })
    if (frame) link.tell('run', frame, call, link.files().toWebWithin(code), byHand)
    else endRuns(window)
  })
}

/** Ends the scripts that ran in a page which has gone away. */
function endRuns(window: number) {
  for (const [call, run] of running) {
    if (run.window !== window) continue
    running.delete(call)
    run.reject(new Error('The page went away while a script ran in it'))
  }
}

/** How the screen names a page: by its file. */
export function pageName(address: string): string {
  if (!address) return ''
  const { protocol, pathname, host } = new URL(address)
  if (protocol === 'file:') return decodeURIComponent(pathname.slice(pathname.lastIndexOf('/') + 1).replace(/\.html$/, ''))
  return protocol === 'data:' ? 'data' : host || 'blank'
}

export const allContents = () => [...all.values()]
export const contentsOf = (window: number) => all.get(window)

/** Begins a load. An earlier load that is still under way is rejected as aborted. */
export function beginLoad(contents: WebContents, address: string): Promise<void> {
  const page = contents[own]
  page.settle?.(new Error(`ERR_ABORTED (-3) loading '${page.address}'`))
  page.address = address
  page.serial++
  page.loading = true
  page.crashed = false
  contents.mainFrame.url = address
  forgetFrames(contents)
  contents.mainFrame[gone] = false
  scale(page)
  const loaded = new Promise<void>((resolve, reject) => {
    page.settle = (failure) => {
      page.settle = undefined
      if (failure) reject(failure)
      else resolve()
    }
  })
  contents.emit('did-start-loading')
  return loaded
}

export function failLoad(contents: WebContents, code: number, reason: string) {
  const page = contents[own]
  page.loading = false
  contents.emit('did-fail-load', cancellable(), code, reason, page.address, true, 0, 0)
  contents.emit('did-stop-loading')
  page.settle?.(Object.assign(new Error(`${reason} (${code}) loading '${page.address}'`), { code: reason, errno: code, url: page.address }))
}

export function crashContents(contents: WebContents) {
  contents[own].crashed = true
  contents[own].loading = false
  forgetFrames(contents)
  contents.mainFrame[gone] = true
  link.tell('crash', contents.id)
  contents.emit('render-process-gone', cancellable(), { reason: 'crashed', exitCode: 5 })
}

export function destroyContents(contents: WebContents) {
  all.delete(contents.id)
  forgetFrames(contents)
  contents.mainFrame[gone] = true
  contents[own].settle?.(new Error(`ERR_ABORTED (-3) loading '${contents[own].address}'`))
  contents[gone] = true
  contents.emit('did-stop-loading')
  contents.emit('destroyed')
}

function forgetFrames(contents: WebContents) {
  for (const frame of contents[own].frames.values()) if (frame !== contents.mainFrame) frame[gone] = true
  contents[own].frames.clear()
  contents.mainFrame[own] = 0
  contents.mainFrame.frames = []
  endRuns(contents.id)
}

/** The frame that spoke, at the address where it is by now. */
export function speakingFrame(contents: WebContents, frame: number, address: string): WebFrameMain | undefined {
  const found = contents[own].frames.get(frame)
  if (found) found.url = address
  return found
}

link.hear('frame', (window, frame, parent, address) => {
  const contents = all.get(window)
  if (!contents) return
  const { frames } = contents[own]
  const entered = parent ? new WebFrameMain(frame, frames.get(parent) ?? contents.mainFrame) : contents.mainFrame
  if (entered.parent) entered.parent.frames.push(entered)
  entered[own] = frame
  entered.url = parent ? address : contents[own].address.startsWith('data:') ? contents[own].address : address
  frames.set(frame, entered)
  // A file has no HTTP status.
  contents.emit('did-frame-navigate', cancellable(), entered.url, -1, '', !parent, 1, frame)
})
link.hear('frameGone', (window, frame) => {
  const contents = all.get(window)
  if (!contents) return
  if (contents.mainFrame[own] === frame) return forgetFrames(contents)
  const left = contents[own].frames.get(frame)
  contents[own].frames.delete(frame)
  if (!left) return
  const { parent } = left
  if (parent && !parent[gone]) parent.frames = parent.frames.filter((other) => other !== left)
  left[gone] = true
})
link.hear('domReady', (window, serial) => {
  const contents = all.get(window)
  if (contents?.[own].serial === serial) contents.emit('dom-ready', cancellable())
})
link.hear('loaded', (window, serial) => {
  const contents = all.get(window)
  const page = contents?.[own]
  if (!contents || !page || page.serial !== serial) return
  contents.emit('did-finish-load')
  page.settle?.()
  // The page counts as loading until `did-stop-loading`.
  setImmediate(() => {
    if (contents[gone] || page.serial !== serial) return
    page.loading = false
    contents.emit('did-stop-loading')
  })
})
link.hear('ran', (call, failure, value) => {
  const run = running.get(call)
  running.delete(call)
  if (failure === null) run?.resolve(value)
  else run?.reject(new Error(failure))
})
link.hear('console', (window, level, text, line, source) => {
  all.get(window)?.emit('console-message', cancellable(), level, text, line, source)
})
link.hear('navigate', (window, address) => {
  const contents = all.get(window)
  const event = cancellable()
  contents?.emit('will-navigate', event, address)
  if (!event.defaultPrevented) contents?.[own].host.load(address).catch(() => {})
})
link.decide('key', (window: number, input: Electron.Input) => {
  const event = cancellable()
  all.get(window)?.emit('before-input-event', event, input)
  return !event.defaultPrevented
})
// A screen that is gone took the pages along; they load anew on the next one.
link.onLeft(() => {
  for (const contents of all.values()) forgetFrames(contents)
})
