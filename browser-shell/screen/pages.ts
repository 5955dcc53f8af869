import { fillPage } from './full-screen'
import { askNow, hear, tell } from './line'
import type { Entered, FromFrame, Point, Relay, ToFrame } from './relay'
import {
  beginDrag,
  dragTo,
  eachDocument,
  frameCorner,
  primaryDisplay,
  toggleMaximized,
  toScreenPoint,
  type View,
  viewOf,
  views,
  windowOf,
} from './windows'

// The pages in the windows, and the frames inside them: loading, messages, closing. Who speaks is known here, from the
// frame itself, and stamped on each message.

interface Frame {
  id: number
  view: View
  page: Window
  port: MessagePort
  /** The page's address when it left; another page may be in its frame by now. */
  last?: string
}

/** How long the last messages of a page that leaves may be under way. */
const LAST_WORDS_MS = 1000

const frames = new Map<number, Frame>()
const preloads = new Map<string, string>()
let nextFrame = 1

export const relay: Relay = {
  offset: null,
  clockAhead: 0,
  enter(page) {
    const way = wayTo(page)
    if (!way) return null
    const { view, outer } = way
    for (const frame of frames.values()) if (frame.page === page && frame.last !== undefined) end(frame)
    const { port1, port2 } = new MessageChannel()
    const frame: Frame = { id: nextFrame++, view, page, port: port1 }
    const isPage = outer === null
    if (isPage) view.loading = false
    const parent = [...frames.values()].find(({ page, last }) => page === outer && last === undefined)
    frames.set(frame.id, frame)
    port1.onmessage = ({ data }) => passOn(frame, data)
    tell('frame', view.id, frame.id, parent?.id ?? 0, addressOf(page))
    if (isPage) {
      page.addEventListener('DOMContentLoaded', () => {
        tell('domReady', view.id, view.serial)
        tellPainted(view)
      })
    }
    return enteredOf(frame, port2, isPage)
  },
  pointerAt(at, buttons) {
    dragTo(at, buttons)
    replayMove(at)
    tellPointer(at)
  },
  display() {
    const { bounds, workArea } = primaryDisplay() ?? {
      bounds: { width: innerWidth, height: innerHeight },
      workArea: { width: innerWidth, height: innerHeight },
    }
    return { width: bounds.width, height: bounds.height, availWidth: workArea.width, availHeight: workArea.height }
  },
}

/** The window in whose frame a page lies, and the page around it if it is not the window's own. */
function wayTo(page: Window): { view: View; outer: Window | null } | null {
  const own = [...views.values()].find(({ frame }) => frame.contentWindow === page)
  if (own) return { view: own, outer: null }
  // `parent` can be trusted here: only a window's own page is given a false one, and that page was found above.
  const outer = page.parent
  const way = outer && outer !== page ? wayTo(outer) : null
  return way && { view: way.view, outer }
}

function enteredOf(frame: Frame, port: MessagePort, isPage: boolean): Entered {
  const { view, page } = frame
  return {
    port,
    isPage,
    preload: isPage || view.look.preloadInFrames ? (preloads.get(view.look.preload) ?? '') : '',
    look: () => view.look,
    leave() {
      frame.last = addressOf(page)
      setTimeout(end, LAST_WORDS_MS, frame)
    },
    activate: () => tell('activate', windowOf(view).id),
    close: () => tell('closeByPage', view.id),
    titled: (title) => tell('titled', view.id, title),
    key: (input) => askNow('key', view.id, input) !== false,
    console: (level, text, line, source) => tell('console', view.id, level, text, line, source),
    navigate(address) {
      if (view.loading) return true
      tell('navigate', view.id, address)
      return false
    },
    open(address, name, features) {
      const opened = askNow('open', view.id, address, name, features)
      const page = typeof opened === 'number' ? viewOf(opened).frame.contentWindow : null
      if (page) page.close = () => tell('closeByPage', opened as number)
      return page
    },
    fullScreen(on) {
      for (const { frameElement } of framesAround(view, page)) if (frameElement) fillPage(frameElement, on)
      // A window that filled the screen before does so afterwards.
      if (on) view.filledByPage = !view.look.covering
      if (view.filledByPage) tell('fullScreen', view.id, on)
    },
    drag: (at) => beginDrag(windowOf(view), at),
    toggleMaximized: () => toggleMaximized(windowOf(view)),
    corner: () => cornerOf(view, page),
  }
}

function cornerOf(view: View, page: Window): Point {
  const corner = frameCorner(view)
  for (const { frameElement } of framesAround(view, page)) {
    const { left, top } = frameElement?.getBoundingClientRect() ?? { left: 0, top: 0 }
    corner.x += left * view.look.zoom
    corner.y += top * view.look.zoom
  }
  return corner
}

/** A frame's page and those around it, as far as they are frames themselves. */
function framesAround(view: View, page: Window): Window[] {
  return page === view.frame.contentWindow ? [] : [page, ...framesAround(view, page.parent)]
}

/** The page's address as the main process knows it. */
const addressOf = ({ location }: Window) => location.href.replace(`${location.origin}/files/`, 'file:///')

function passOn(frame: Frame, said: FromFrame) {
  const { id, view, page, last } = frame
  const address = last ?? addressOf(page)
  if (said.kind === 'ask') tell('ask', view.id, id, address, said.call, said.channel, said.args)
  else if (said.kind === 'tell') tell('tell', view.id, id, address, said.channel, said.args)
  else if (said.kind === 'ran') tell('ran', said.call, said.failure, said.value)
}

const toFrame = (id: number, message: ToFrame) => frames.get(id)?.port.postMessage(message)

hear('clock', (ahead) => {
  relay.clockAhead = ahead
})
hear('preload', (path, source) => void preloads.set(path, source))
hear('push', (frame, channel, args) => toFrame(frame, { kind: 'push', channel, args }))
hear('answer', (frame, call, failure, value) => toFrame(frame, { kind: 'answer', call, failure, value }))
hear('run', (frame, call, code, byHand) => toFrame(frame, { kind: 'run', call, code, byHand }))

/** Tells when the page has been painted for the first time. */
function tellPainted(view: View) {
  const { id, serial, paintsLate, element } = view
  const painted = () => {
    if (view.serial !== serial) return
    element.classList.remove('unpainted')
    requestAnimationFrame(() => requestAnimationFrame(() => tell('painted', id, serial)))
  }
  if (paintsLate) setTimeout(painted, paintsLate)
  else painted()
}

hear('load', (window, page, address, serial, paintsLate) => {
  const view = viewOf(window)
  const { frame } = view
  Object.assign(view, { serial, paintsLate })
  view.element.classList.toggle('unpainted', paintsLate > 0)
  frame.dataset.page = page
  const loaded = () => {
    view.loading = false
    tell('loaded', window, view.serial)
  }
  // An empty window is not loaded: that would remove what its opener may have written into it by now.
  if (address === 'about:blank') {
    tellPainted(view)
    return loaded()
  }
  view.loading = true
  frame.onload = loaded
  frame.removeAttribute('srcdoc')
  const [file, fragment] = address.split('#')
  const here = frame.contentWindow?.location
  if (here && fragment !== undefined && here.href.split('#')[0] === file) {
    // The browser would only scroll to the fragment.
    here.replace(address)
    here.reload()
  } else frame.src = address
})

hear('crash', (window) => {
  const view = viewOf(window)
  const { frame } = view
  // While a page counts as loading, the main process is not asked whether it may leave.
  view.loading = true
  frame.onload = () => {
    view.loading = false
  }
  frame.removeAttribute('src')
  frame.srcdoc = '<body style="font: 16px system-ui; display: grid; place-content: center; height: 90vh; color: #777">页面已崩溃'
})

hear('close', (window, force) => {
  const view = views.get(window)
  // A page that has not loaded yet has nothing to say at its end.
  if (force) {
    if (view) remove(view)
    return tell('removed', window)
  }
  if (!view) return tell('closed', window, true)
  if (!agrees(view)) return tell('closed', window, false)
  eachDocument(view.frame, ({ defaultView }) => {
    for (const name of ['pagehide', 'unload']) defaultView?.dispatchEvent(new Event(name))
  })
  lastWords(view).then(() => tell('closed', window, true))
})

/** Waits for what a window's pages said at their end, which is still on its way to this page. */
function lastWords(view: View) {
  const heard = [...frames.values()]
    .filter((frame) => frame.view === view)
    .map(
      ({ id, port }) =>
        new Promise<void>((resolve) => {
          port.addEventListener('message', ({ data }: MessageEvent<FromFrame>) => data.kind === 'finished' && resolve())
          toFrame(id, { kind: 'finish' })
        }),
    )
  // A frame that went away meanwhile says nothing more.
  return Promise.race([Promise.all(heard), new Promise((resolve) => setTimeout(resolve, 500))])
}

function agrees({ frame }: View): boolean {
  let agreed = true
  eachDocument(frame, (page) => {
    const event = page.createEvent('BeforeUnloadEvent') as BeforeUnloadEvent
    event.initEvent('beforeunload', false, true)
    page.defaultView?.dispatchEvent(event)
    if (event.defaultPrevented || event.returnValue) agreed = false
  })
  return agreed
}

function remove(view: View) {
  views.delete(view.id)
  for (const frame of frames.values()) if (frame.view === view) forget(frame)
  view.element.remove()
}

/** Forgets a frame whose page has said all that it had to say. */
function end(frame: Frame) {
  if (!frames.has(frame.id)) return
  forget(frame)
  tell('frameGone', frame.view.id, frame.id)
}

/** An open port would keep the page in memory for good. */
function forget({ id, port }: Frame) {
  frames.delete(id)
  port.close()
}

export function removeAll() {
  for (const view of [...views.values()]) remove(view)
}

// The pointer

let pointer: Point | null = null
function tellPointer(at: Point) {
  // The main process looks at the pointer only now and then, and needs not hear of every step.
  if (!pointer)
    setTimeout(() => {
      if (pointer) tell('pointer', pointer.x, pointer.y)
      pointer = null
    }, 30)
  pointer = at
}
addEventListener('pointermove', ({ clientX, clientY, buttons }) => relay.pointerAt(toScreenPoint({ x: clientX, y: clientY }), buttons))

const hovered = new WeakMap<View, Element | null>()

/** Windows that let clicks through may still ask for the moves, to know when to take the mouse again. */
function replayMove(at: Point) {
  for (const view of views.values()) {
    const { look, frame } = view
    const page = frame.contentDocument
    // Only events made by the page's own classes answer `screenX` and `screenY` as boot.ts has them do there.
    const own = page?.defaultView as (Window & typeof globalThis) | undefined
    if (look.mouse !== 'watched' || !look.shown || !page || !own) continue
    const corner = frameCorner(view)
    const [clientX, clientY] = [(at.x - corner.x) / look.zoom, (at.y - corner.y) / look.zoom]
    const target = page.elementFromPoint(clientX, clientY)
    const before = hovered.get(view) ?? null
    // Windows does not tell such a page that the mouse has left: it believes the mouse where it was last.
    if (!target) continue
    const place = {
      clientX,
      clientY,
      screenX: at.x + (relay.offset?.x ?? 0),
      screenY: at.y + (relay.offset?.y ?? 0),
      bubbles: true,
      composed: true,
    }
    const fire = (element: Element | null, kind: string, relatedTarget: Element | null, bubbles = true) => {
      element?.dispatchEvent(
        new own.PointerEvent(`pointer${kind}`, { ...place, relatedTarget, bubbles, pointerType: 'mouse', isPrimary: true }),
      )
      element?.dispatchEvent(new own.MouseEvent(`mouse${kind}`, { ...place, relatedTarget, bubbles }))
    }
    if (target !== before) {
      hovered.set(view, target)
      fire(before, 'out', target)
      for (const left of ancestors(before)) if (!left.contains(target)) fire(left, 'leave', target, false)
      fire(target, 'over', before)
      for (const entered of ancestors(target).reverse()) if (!entered.contains(before)) fire(entered, 'enter', before, false)
    }
    fire(target, 'move', null)
  }
}

function ancestors(element: Element | null): Element[] {
  return element ? [element, ...ancestors(element.parentElement)] : []
}
