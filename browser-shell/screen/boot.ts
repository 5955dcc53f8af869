import { readDateFrom } from '../read-date-from'
import { refuseUnknown } from '../unknown-members'
import { fillPage, fullScreenStyle } from './full-screen'
import type { Entered, FromFrame, Point, Relay, ToFrame } from './relay'

// Stands at the head of every page: ties it to the classroom's screen, runs the window's preload script, and keeps from
// the page that it lives in a frame.

const documentOf = Object.getOwnPropertyDescriptor(HTMLIFrameElement.prototype, 'contentDocument')?.get as () => Document | null
/** Marks the window of a frame that was read while the frame was still empty. */
const READ_WHILE_EMPTY = 'browserShellTaken'

document.currentScript?.remove()
const relay = window.top?.classroomScreen
const entered = relay?.enter(window)
if (relay && entered) start(relay, entered)

function start(relay: Relay, entered: Entered) {
  const listeners = new Map<string, Listener[]>()
  const calls = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const say = (message: FromFrame) => entered.port.postMessage(message)

  entered.port.onmessage = ({ data }: MessageEvent<ToFrame>) => {
    if (data.kind === 'push') {
      for (const hear of [...(listeners.get(data.channel) ?? [])]) hear({ sender: ipcRenderer }, ...data.args)
    } else if (data.kind === 'answer') {
      const call = calls.get(data.call)
      calls.delete(data.call)
      if (data.failure === null) call?.resolve(data.value)
      else call?.reject(new Error(data.failure))
    } else if (data.kind === 'run') {
      if (data.byHand) touchedAt = performance.now()
      void run(data.call, data.code)
    } else say({ kind: 'finished' })
  }

  async function run(call: number, code: string) {
    try {
      // biome-ignore lint/security/noGlobalEval: running the main process's scripts is what this is for.
      const value = await window.eval(code)
      say({ kind: 'ran', call, failure: null, value })
    } catch (error) {
      say({ kind: 'ran', call, failure: error instanceof Error ? error.message : String(error) })
    }
  }

  let nextCall = 1
  const ipcRenderer = refuseUnknown('ipcRenderer', {
    invoke: (channel: string, ...args: unknown[]) =>
      new Promise((resolve, reject) => {
        const call = nextCall++
        say({ kind: 'ask', call, channel, args })
        calls.set(call, {
          resolve,
          reject: ({ message }) => reject(new Error(`Error invoking remote method '${channel}': ${message}`)),
        })
      }),
    send: (channel: string, ...args: unknown[]) => say({ kind: 'tell', channel, args }),
    on(channel: string, hear: Listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), hear])
      return ipcRenderer
    },
    removeListener(channel: string, hear: Listener) {
      const left = [...(listeners.get(channel) ?? [])]
      const at = left.lastIndexOf(hear)
      if (at >= 0) left.splice(at, 1)
      listeners.set(channel, left)
      return ipcRenderer
    },
  })

  coverClock(relay)
  coverDisplayMedia(() => ipcRenderer.invoke('browser-shell-display-media', { video: true, audio: false }))
  hearConsole(entered)
  coverFrame(relay, entered)
  guardLeaving(entered)
  followPointer(relay, entered)
  hearKeys(entered)
  guardLinks(entered)
  if (entered.isPage) followTitle(entered)
  watchFrames()
  if (READ_WHILE_EMPTY in window) console.error('As in Electron, no preload script: this window was asked for before its first page came')
  else if (entered.preload) runPreload(entered.preload, ipcRenderer)
}

/**
 * Marks the windows of empty frames that a page reads. The frame keeps such a window for its first page, and Electron,
 * which knows a new page by its new window, runs no preload script there. A frame that has stood empty for a while gets
 * a new window all the same.
 */
function watchFrames() {
  const frames = HTMLIFrameElement.prototype
  for (const name of ['contentWindow', 'contentDocument'] as const) {
    const read = Object.getOwnPropertyDescriptor(frames, name)?.get as () => unknown
    const get = function (this: HTMLIFrameElement) {
      const { URL: address, defaultView } = documentOf.call(this) ?? {}
      if (defaultView && address === 'about:blank') Object.assign(defaultView, { [READ_WHILE_EMPTY]: true })
      return read.call(this)
    }
    Object.defineProperty(frames, name, { get, configurable: true })
  }
}

type Listener = (event: unknown, ...args: unknown[]) => void

function runPreload(source: string, ipcRenderer: object) {
  const electron = refuseUnknown('electron', {
    ipcRenderer,
    contextBridge: refuseUnknown('contextBridge', {
      exposeInMainWorld(name: string, api: unknown) {
        Object.defineProperty(window, name, { value: api, enumerable: true })
      },
    }),
  })
  const module = { exports: {} }
  const require = (name: string) => {
    if (name === 'electron') return electron
    throw new Error(`module not found: ${name}`)
  }
  new Function('require', 'module', 'exports', `${source}\n//# sourceURL=preload.js`)(require, module, module.exports)
}

function answerWith(target: object, members: Record<string, () => unknown>) {
  for (const [name, get] of Object.entries(members)) Object.defineProperty(target, name, { get, configurable: true })
}

/** Answers what a page asks about its surroundings with the classroom's screen in place of the browser's. */
function coverFrame(relay: Relay, { isPage, look, close, open, fullScreen }: Entered) {
  answerWith(document, {
    hidden: () => !look().pageVisible,
    visibilityState: () => (look().pageVisible ? 'visible' : 'hidden'),
  })
  const bounds = () => look().bounds
  answerWith(window, {
    screenX: () => bounds().x,
    screenY: () => bounds().y,
    screenLeft: () => bounds().x,
    screenTop: () => bounds().y,
    outerWidth: () => bounds().width,
    outerHeight: () => bounds().height,
  })
  answerWith(screen, {
    width: () => relay.display().width,
    height: () => relay.display().height,
    availWidth: () => relay.display().availWidth,
    availHeight: () => relay.display().availHeight,
  })
  window.open = (address = '', name = '', features = '') => open(address ? new URL(address, location.href).href : '', name, features)
  coverFullScreen(fullScreen)
  if (!isPage) return
  answerWith(window, { parent: () => window, frameElement: () => null })
  window.close = close
}

/** A page reads the clock of the classroom's PC, which tests move. */
function coverClock(relay: Relay) {
  const { now } = Date
  readDateFrom(() => now() + relay.clockAhead)
}

/** The main process decides whether a page may have the picture of the screen; that is this tab. */
function coverDisplayMedia(mayHave: () => Promise<unknown>) {
  const devices = navigator.mediaDevices
  // Only secure pages have them.
  if (!devices) return
  const { getDisplayMedia } = devices
  devices.getDisplayMedia = async (options) => {
    if (!(await mayHave())) throw new DOMException('Not supported', 'NotSupportedError')
    return getDisplayMedia.call(devices, { ...options, preferCurrentTab: true } as DisplayMediaStreamOptions)
  }
}

/** When a script last ran here as if somebody had pressed. */
let touchedAt = Number.NEGATIVE_INFINITY
/** For how long after a press a page may do what only people may start. */
const TOUCH_COUNTS_MS = 5000
const isTouched = () => navigator.userActivation.isActive || performance.now() - touchedAt < TOUCH_COUNTS_MS

function coverFullScreen(fullScreen: (on: boolean) => void) {
  let shown: Element | null = null
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(fullScreenStyle)
  document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet]
  const change = (next: Element | null) => {
    const changed = next ?? shown
    if (shown) fillPage(shown, false)
    if (next) fillPage(next, true)
    shown = next
    fullScreen(next !== null)
    changed?.dispatchEvent(new Event('fullscreenchange', { bubbles: true }))
  }
  Element.prototype.requestFullscreen = async function () {
    if (!isTouched()) {
      this.dispatchEvent(new Event('fullscreenerror', { bubbles: true }))
      throw new TypeError('Permissions check failed')
    }
    if (this !== shown) change(this)
  }
  document.exitFullscreen = async () => {
    if (shown) change(null)
  }
  answerWith(document, { fullscreenElement: () => shown, fullscreenEnabled: () => true })
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape' && shown) change(null)
  })
}

/**
 * The browser would ask the user before a page leaves, and tells a removed page too late for it to act: the shell sends
 * these events itself, and the browser's own go no further.
 */
function guardLeaving({ leave }: Entered) {
  let left = false
  const guard = (event: Event) => {
    if (!event.isTrusted) {
      left ||= event.type === 'unload'
      return
    }
    if (event.type === 'beforeunload' || left) event.stopImmediatePropagation()
    if (event.type === 'pagehide') leave()
  }
  for (const name of ['beforeunload', 'pagehide', 'unload']) addEventListener(name, guard, true)
}

/** Links and scripts of the window's own page lead to another one only through the main process. */
function guardLinks({ isPage, navigate, open }: Entered) {
  addEventListener('click', (event) => {
    const link = event.target instanceof Element && event.target.closest<HTMLAnchorElement>('a[href][target=_blank]')
    if (!link || event.defaultPrevented) return
    event.preventDefault()
    open(link.href, '', 'noopener')
  })
  if (!isPage) return
  interface Leaving extends Event {
    hashChange: boolean
    navigationType: string
    destination: { url: string; sameDocument: boolean }
    /** The file's name, when a link only saves something. */
    downloadRequest?: string | null
  }
  const { navigation } = window as unknown as { navigation?: EventTarget }
  navigation?.addEventListener('navigate', (event) => {
    const { hashChange, navigationType, destination, downloadRequest } = event as Leaving
    if (typeof downloadRequest === 'string' || hashChange || destination.sameDocument || navigationType === 'reload' || !event.cancelable)
      return
    if (!navigate(destination.url)) event.preventDefault()
  })
}

function followTitle({ titled }: Entered) {
  let title = ''
  const tell = () => {
    if (document.title && document.title !== title) titled((title = document.title))
  }
  addEventListener('DOMContentLoaded', () => {
    tell()
    new MutationObserver(tell).observe(document.head, { childList: true, characterData: true, subtree: true })
  })
}

function hearKeys({ look, key }: Entered) {
  const ask = (event: KeyboardEvent) => {
    if (!event.isTrusted || !look().hearsKeys) return
    const { key: name, code, repeat, isComposing, shiftKey, ctrlKey, altKey, metaKey, location } = event
    const type = event.type === 'keydown' ? 'keyDown' : 'keyUp'
    const held = { shift: shiftKey, control: ctrlKey, alt: altKey, meta: metaKey }
    if (key({ type, key: name, code, isAutoRepeat: repeat, isComposing, location, modifiers: [], ...held })) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  addEventListener('keydown', ask, true)
  addEventListener('keyup', ask, true)
}

function hearConsole(entered: Entered) {
  if (!entered.look().hearsConsole) return
  const text = (said: unknown[]) =>
    said.map((one) => (typeof one === 'object' && !(one instanceof Error) ? JSON.stringify(one) : String(one))).join(' ')
  for (const [level, name] of (['debug', 'log', 'warn', 'error'] as const).entries()) {
    const write = console[name]
    console[name] = (...said: unknown[]) => {
      write.apply(console, said)
      entered.console(level, text(said), 0, location.href)
    }
  }
  addEventListener('error', ({ message, lineno, filename }) => entered.console(3, message, lineno, filename))
  addEventListener('unhandledrejection', ({ reason }) => entered.console(3, `Uncaught (in promise) ${reason}`, 0, location.href))
}

function followPointer(relay: Relay, entered: Entered) {
  const native = (name: 'screenX' | 'screenY') =>
    Object.getOwnPropertyDescriptor(MouseEvent.prototype, name)?.get as (this: MouseEvent) => number
  const [nativeX, nativeY] = [native('screenX'), native('screenY')]

  /**
   * Where an event happened on the classroom's screen. A window that is being dragged lags behind the pointer, so the
   * place is not reckoned from the window then, but from the browser's own coordinates.
   */
  function place(event: MouseEvent): Point {
    const [x, y] = [nativeX.call(event), nativeY.call(event)]
    if (!relay.offset || event.buttons === 0 || event.type === 'pointerdown') {
      const { x: left, y: top } = entered.corner()
      const { zoom } = entered.look()
      relay.offset = { x: x - left - event.clientX * zoom, y: y - top - event.clientY * zoom }
    }
    return { x: Math.round(x - relay.offset.x), y: Math.round(y - relay.offset.y) }
  }
  answerWithEvent('screenX', (event) => place(event).x)
  answerWithEvent('screenY', (event) => place(event).y)

  let dragging = false
  const take = (event: Event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  addEventListener(
    'pointerdown',
    (event) => {
      const at = place(event)
      entered.activate()
      dragging = entered.isPage && event.button === 0 && isDragArea(event.target) && !isOverruled()
      if (!dragging) return
      take(event)
      entered.drag(at)
    },
    true,
  )
  addEventListener('pointermove', (event) => event.isTrusted && relay.pointerAt(place(event), event.buttons), true)
  addEventListener('dblclick', () => dragging && entered.toggleMaximized(), true)
  // Electron shows no menu, neither for the other mouse button nor for a finger that stays.
  addEventListener('contextmenu', (event) => event.preventDefault())
  // A drag area takes the mouse from its page.
  for (const name of ['mousedown', 'mouseup', 'pointerup', 'click', 'dblclick']) {
    addEventListener(name, (event) => dragging && event.isTrusted && take(event), true)
  }
}

function answerWithEvent(name: string, get: (event: MouseEvent) => number) {
  Object.defineProperty(MouseEvent.prototype, name, {
    get(this: MouseEvent) {
      return get(this)
    },
    configurable: true,
  })
}

function isDragArea(target: EventTarget | null): boolean {
  for (let element = target instanceof Element ? target : null; element; element = element.parentElement) {
    const region = regionOf(element)
    if (region !== 'none') return region === 'drag'
  }
  return false
}

const regionOf = (element: Element) => getComputedStyle(element).getPropertyValue('-webkit-app-region')

/** On Windows, what a framed page says of dragging takes the place of all that its window's page says. */
function isOverruled(): boolean {
  const framed = [...document.querySelectorAll('iframe')].flatMap((frame) => [...(documentOf.call(frame)?.querySelectorAll('*') ?? [])])
  return framed.some((element) => element.getClientRects().length > 0 && regionOf(element) !== 'none')
}
