import { type DisplayLook, TITLE_BAR, type WindowLook } from '../wire'
import { hear, tell } from './line'
import type { Point } from './relay'

// Every window is an element on the desk with its page's frame in it. None is ever moved in the document: that would
// load its page anew. Only rectangle, order and visibility change.

export interface View {
  id: number
  look: WindowLook
  element: HTMLElement
  frame: HTMLIFrameElement
  title: HTMLElement
  /** The number of the load that the main process waits for. */
  serial: number
  loading: boolean
  paintsLate: number
  /** Full screen only because an element of its page wants to be. */
  filledByPage: boolean
}

export const views = new Map<number, View>()
const desk = document.getElementById('desk') as HTMLElement
let stack: { ids: number[]; aboveTaskbar: number; focused: number } = { ids: [], aboveTaskbar: 0, focused: 0 }
let displays: DisplayLook[] = []
/** The desk's corner: a second display may stand left of the first. */
let origin: Point = { x: 0, y: 0 }
const onChange: (() => void)[] = []

export const whenWindowsChange = (run: () => void) => void onChange.push(run)
export const currentStack = () => stack
export const primaryDisplay = () => displays[0]

/** A place on the classroom's screen, from one on this page. */
export const toScreenPoint = ({ x, y }: Point): Point => ({ x: x + scrollX + origin.x, y: y + scrollY + origin.y })

export function frameCorner({ frame }: View): Point {
  const { left, top } = frame.getBoundingClientRect()
  return toScreenPoint({ x: left, y: top })
}

/**
 * The view of a window. It is made even before the main process has described the window, for a page that opens one
 * and writes into it at once.
 */
export function viewOf(id: number): View {
  const known = views.get(id)
  if (known) return known
  const element = document.createElement('section')
  element.className = 'window'
  element.innerHTML = `<header><img alt=""><span></span>
    <button data-do="minimize" title="最小化">—</button><button data-do="maximize" title="最大化">▢</button><button data-do="close" title="关闭">×</button>
  </header><iframe allow="camera *; microphone *; display-capture *; autoplay *; clipboard-write *"></iframe>
  <i data-edge="n"></i><i data-edge="s"></i><i data-edge="w"></i><i data-edge="e"></i>
  <i data-edge="nw"></i><i data-edge="ne"></i><i data-edge="sw"></i><i data-edge="se"></i>`
  const frame = element.querySelector('iframe') as HTMLIFrameElement
  const title = element.querySelector('header span') as HTMLElement
  const view = { id, look: {} as WindowLook, element, frame, title, serial: 0, loading: false, paintsLate: 0, filledByPage: false }
  views.set(id, view)
  element.addEventListener('pointerdown', (event) => press(view, event))
  element.addEventListener('click', ({ target }) => {
    const act = target instanceof HTMLElement && target.dataset.do
    if (act === 'minimize' || act === 'maximize') tell(act, id)
    if (act === 'close') tell('closeRequest', id)
  })
  element.querySelector('header')?.addEventListener('dblclick', () => toggleMaximized(view))
  desk.append(element)
  return view
}

export function toggleMaximized({ id, look }: View) {
  if (look.maximizable && look.resizable) tell('maximize', id)
}

/** The window itself, or the one that a page lies over. */
export const windowOf = (view: View) => views.get(view.look.within) ?? view

function press(view: View, event: PointerEvent) {
  tell('activate', windowOf(view).id)
  const { target } = event
  if (!(target instanceof HTMLElement) || event.button !== 0) return
  const at = toScreenPoint({ x: event.clientX, y: event.clientY })
  if (target.dataset.edge) beginDrag(view, at, target.dataset.edge)
  else if (target.closest('header') && !target.dataset.do) beginDrag(view, at)
  else return
  target.setPointerCapture(event.pointerId)
}

// Dragging: the rectangle follows the pointer here at once, and the main process hears of every step.

let drag: { view: View; from: Point; bounds: WindowLook['bounds']; edge: string } | undefined

export function beginDrag(view: View, from: Point, edge = '') {
  const { movable, resizable, filling, bounds } = view.look
  if (!filling && (edge ? resizable : movable)) drag = { view, from, bounds, edge }
}

export function dragTo(at: Point, buttons: number) {
  if (!drag) return
  if (!(buttons & 1)) {
    drag = undefined
    return
  }
  const { view, from, edge } = drag
  const { minWidth, minHeight } = view.look
  const moved = { x: Math.round(at.x - from.x), y: Math.round(at.y - from.y) }
  const bounds = { ...drag.bounds }
  if (!edge) Object.assign(bounds, { x: bounds.x + moved.x, y: bounds.y + moved.y })
  const grow = (size: 'width' | 'height', by: number, least: number) => {
    const before = bounds[size]
    bounds[size] = Math.max(before + by, least, 40)
    return bounds[size] - before
  }
  if (edge.includes('e')) grow('width', moved.x, minWidth)
  if (edge.includes('s')) grow('height', moved.y, minHeight)
  if (edge.includes('w')) bounds.x -= grow('width', -moved.x, minWidth)
  if (edge.includes('n')) bounds.y -= grow('height', -moved.y, minHeight)
  view.look.bounds = bounds
  placeView(view)
  tell('place', view.id, bounds)
}

// Drawing

function draw(view: View) {
  const { element, frame, title, look } = view
  element.classList.toggle('framed', look.frame)
  element.classList.toggle('shadow', look.shadow)
  element.classList.toggle('blocked', look.blocked)
  element.classList.toggle('passed', look.mouse !== 'taken')
  element.classList.toggle('fixed', look.filling || !look.resizable)
  element.classList.toggle('hidden', !look.shown)
  element.style.background = look.background
  element.style.opacity = String(look.opacity)
  title.textContent = look.title
  frame.title = look.title
  const icon = element.querySelector('header img') as HTMLImageElement
  if (icon.getAttribute('src') !== look.icon) icon.src = look.icon
  const offered = { minimize: look.minimizable, maximize: look.maximizable && look.resizable, close: look.closable }
  for (const button of element.querySelectorAll<HTMLButtonElement>('header button')) {
    button.disabled = !offered[button.dataset.do as keyof typeof offered]
  }
  frame.style.transform = look.zoom === 1 ? '' : `scale(${look.zoom})`
  placeView(view)
}

/** Lays an element over a part of the classroom's screen. */
export function cover(element: HTMLElement, { x, y, width, height }: WindowLook['bounds']) {
  Object.assign(element.style, { left: `${x - origin.x}px`, top: `${y - origin.y}px`, width: `${width}px`, height: `${height}px` })
}

function placeView({ element, frame, look: { bounds, zoom, frame: framed } }: View) {
  const { width, height } = bounds
  cover(element, bounds)
  Object.assign(frame.style, { width: `${width / zoom}px`, height: `${(height - (framed ? TITLE_BAR : 0)) / zoom}px` })
}

/** Windows lie ten apart, so that a dialog fits right above its own. */
export const heightOf = (id: number): number => {
  const look = views.get(id)?.look
  if (look?.within) return heightOf(look.within) + 1
  const index = stack.ids.indexOf(id)
  if (look?.behindIcons) return index
  return 100 + index * 10 + (index >= stack.aboveTaskbar ? 100_000 : 0)
}

export const taskbarHeight = () => ([...views.values()].some(({ look }) => look.shown && look.covering) ? 50 : 100_000)

function drawStack() {
  for (const view of views.values()) {
    view.element.style.zIndex = String(heightOf(view.id))
    view.element.classList.toggle('focused', view.id === stack.focused)
  }
  for (const run of onChange) run()
}

hear('window', (look) => {
  const view = viewOf(look.id)
  const wasVisible = view.look.pageVisible
  view.look = look
  draw(view)
  if (look.within) view.element.style.zIndex = String(heightOf(look.id))
  if (wasVisible !== undefined && wasVisible !== look.pageVisible)
    eachDocument(view.frame, (page) => page.dispatchEvent(new Event('visibilitychange', { bubbles: true })))
  // What is hidden cannot have the keyboard: the window may have been given it before it was shown.
  if (look.id === stack.focused && document.activeElement === document.body) view.frame.focus({ preventScroll: true })
  for (const run of onChange) run()
})

hear('focus', (id) => viewOf(id).frame.focus({ preventScroll: true }))

hear('stack', (ids, aboveTaskbar, focused) => {
  const before = stack.focused
  stack = { ids, aboveTaskbar, focused }
  drawStack()
  const view = views.get(focused)
  // The frame that has the keyboard already may be a tool inside the page, or lie over it.
  const typedIn = [...views.values()].find(({ frame }) => frame === document.activeElement)
  if (view && focused !== before && (!typedIn || windowOf(typedIn) !== view)) view.frame.focus({ preventScroll: true })
})

hear('displays', (all, followsViewport) => {
  displays = all
  const left = Math.min(...all.map(({ bounds }) => bounds.x))
  const top = Math.min(...all.map(({ bounds }) => bounds.y))
  origin = { x: left, y: top }
  document.documentElement.classList.toggle('planned', !followsViewport)
  const icons = document.getElementById('icons') as HTMLElement
  icons.style.translate = `${-left}px ${-top}px`
  const walls = document.getElementById('displays') as HTMLElement
  walls.replaceChildren(
    ...all.map(({ bounds }) => {
      const wall = document.createElement('div')
      cover(wall, bounds)
      return wall
    }),
  )
  for (const view of views.values()) if (view.look.bounds) draw(view)
  for (const run of onChange) run()
})

/** Reads the document in a frame without marking it, as `contentDocument` does in the client's pages (boot.ts). */
const documentOf = Object.getOwnPropertyDescriptor(HTMLIFrameElement.prototype, 'contentDocument')?.get as () => Document | null

/** Visits the page in a frame and those in its own frames, as far as they are the client's. */
export function eachDocument(frame: HTMLIFrameElement, run: (page: Document) => void) {
  const page = documentOf.call(frame)
  if (!page) return
  run(page)
  for (const inner of page.querySelectorAll('iframe')) eachDocument(inner, run)
}
