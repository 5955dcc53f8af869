/*
 * Keeps the list of displays and answers Electron's `screen` questions from it. The list follows
 * the size of the browser's window until `planDisplays` fixes it for good. Both ways lead through
 * `change`, which swaps the list, lets the registered fitters adjust, tells the screen and only
 * then emits the client's events. Lookups by point or rectangle score each display and take the
 * best, and clients get copies, so they cannot alter the shared list.
 */
import { EventEmitter } from 'node:events'
import type * as Electron from 'electron'
import type { DisplayPlan } from '../control'
import type { DisplayLook } from '../wire'
import { cancellable, type Offered, refuseUnknown, refuseUnknownEvents, whole } from './offered'
import { afterReady } from './ready'
import { link } from './screen-link'

/**
 * Has to stand above `displays`, whose first value is computed by `displayOf` while the module
 * loads and already needs this height.
 */
const taskbarHeight = 48

type FourNumbers = [number, number, number, number]
type Display = Pick<Electron.Display, 'id' | 'bounds' | 'workArea' | 'size' | 'workAreaSize' | 'scaleFactor' | 'rotation'>

let displays = [displayOf({ bounds: { x: 0, y: 0, width: 1920, height: 1080 } }, 0)]
let planned = false
let pointer: Electron.Point = { x: 0, y: 0 }
const fitters: ((before: Electron.Rectangle | null) => void)[] = []

/** Members of `screen` that give displays, with the fields that the client reads. */
type GivesDisplay = 'getPrimaryDisplay' | 'getAllDisplays' | 'getDisplayNearestPoint' | 'getDisplayMatching'

class Screen extends EventEmitter implements Offered<Screen, Electron.Screen, GivesDisplay> {
  getPrimaryDisplay(): Display {
    return copy(primary())
  }
  getAllDisplays(): Display[] {
    return displays.map(copy)
  }
  /** The rectangle in the pixels of the display that holds most of it, as Windows' own functions count. */
  dipToScreenRect(_window: Electron.BrowserWindow | null, rectangle: Electron.Rectangle): Electron.Rectangle {
    // The edges are rounded, not the size, so that neighbours still meet. At a scale of 1.5, x 1
    // with width 1 becomes 2 to 3, and x 2 with width 1 becomes 3 to 5; a rounded width of 2 would
    // make the first overlap the second.
    const { scaleFactor } = displayMatching(whole(rectangle))
    const { x, y, width, height } = rectangle
    const [left, top, right, bottom] = [x, y, x + width, y + height].map((edge) => Math.round(edge * scaleFactor)) as FourNumbers
    return { x: left, y: top, width: right - left, height: bottom - top }
  }
  getCursorScreenPoint() {
    return { ...pointer }
  }
  getDisplayNearestPoint(point: Electron.Point): Display {
    // `nearest` looks for the highest score, hence the minus sign: a display that contains the
    // point scores 0, the others less.
    return copy(nearest((display) => -distance(display.bounds, whole(point))))
  }
  getDisplayMatching(rectangle: Electron.Rectangle): Display {
    return copy(displayMatching(whole(rectangle)))
  }
}

/**
 * This module emits on the plain object, while clients get the one below, whose use is tied to the
 * app being ready.
 */
const events = new Screen()
refuseUnknownEvents('screen', events, ['display-added', 'display-removed', 'display-metrics-changed'])
export const screen = refuseUnknown('screen', events, () => afterReady("The 'screen' module can't be used before the app 'ready' event"))

export const primary = () => displays[0] as Display
export const allDisplays = () => [...displays]

export function displayMatching(rectangle: Electron.Rectangle): Display {
  const middle = { x: rectangle.x + rectangle.width / 2, y: rectangle.y + rectangle.height / 2 }
  // Any overlap is positive and so beats every distance, which counts only where the overlap is 0.
  // With displays at 0 and 1920, both 1920 wide, a rectangle at x 1800 that is 400 wide has 120 on
  // the first and 280 on the second, so the second wins.
  return nearest((display) => overlap(display.bounds, rectangle) || -distance(display.bounds, middle))
}

/**
 * Calls `fit` when the displays have changed, before the client hears of it. `before` is the former work area, or
 * `null` when a test has planned the displays.
 */
export const onDisplaysChanged = (fit: (before: Electron.Rectangle | null) => void) => void fitters.push(fit)

/** From now on the displays are these, whatever the size of the browser's window. */
export function planDisplays(plans: DisplayPlan[]) {
  planned = true
  change(plans.map(displayOf), null)
}

/** The browser's window is the primary display until displays are planned. */
export function followViewport(width: number, height: number) {
  const { bounds, workArea } = primary()
  // An unchanged size ends here, so a screen that merely connects again causes no events.
  if (planned || (bounds.width === width && bounds.height === height)) return
  change([displayOf({ bounds: { x: 0, y: 0, width, height } }, 0)], workArea)
}

function change(next: Display[], before: Electron.Rectangle | null) {
  const former = displays
  // The new list must be in place before the fitters run, since whatever they look up here should
  // already be the new displays.
  displays = next
  for (const fit of fitters) fit(before)
  tellScreen()
  for (const [index, display] of next.entries()) {
    // Displays are compared by their place in the list, which also gives their `id`. Going from
    // two to three compares the first two and adds the third; going back removes the third.
    const old = former[index]
    if (!old) {
      events.emit('display-added', cancellable(), copy(display))
      continue
    }
    const metrics = (['bounds', 'workArea', 'scaleFactor'] as const).filter(
      (name) => JSON.stringify(old[name]) !== JSON.stringify(display[name]),
    )
    if (metrics.length) events.emit('display-metrics-changed', cancellable(), copy(display), metrics)
  }
  // Whatever lies beyond the end of the new list is gone.
  for (const old of former.slice(next.length)) events.emit('display-removed', cancellable(), copy(old))
}

function tellScreen() {
  const looks: DisplayLook[] = displays.map(({ bounds, workArea }) => ({ bounds, workArea }))
  link.tell('displays', looks, !planned)
}

link.hear('hello', (width, height) => {
  followViewport(width, height)
  // Needed even if the size was the same, because `followViewport` then returns without telling
  // the new screen anything.
  tellScreen()
})
link.hear('viewport', followViewport)
link.hear('pointer', (x, y) => {
  pointer = { x, y }
})

function displayOf({ bounds, workArea, scaleFactor = 1 }: DisplayPlan, index: number): Display {
  // Only the first display has a taskbar: a height of 1080 leaves a work area of 1040 less 8, that
  // is 1032. A planned `workArea` is taken as it is.
  const area = workArea ?? { ...bounds, height: bounds.height - (index === 0 ? taskbarHeight : 0) }
  const sizeOf = ({ width, height }: Electron.Rectangle) => ({ width, height })
  return { id: index + 1, bounds, workArea: area, size: sizeOf(bounds), workAreaSize: sizeOf(area), scaleFactor, rotation: 0 }
}

/** Copies a display for the client, which may change what it gets. */
const copy = (display: Display): Display => JSON.parse(JSON.stringify(display))

function nearest(score: (display: Display) => number): Display {
  // The comparison is strict, so on a tie the earlier display stays. The list must not be empty,
  // as `reduce` has no starting value and would throw.
  return displays.reduce((best, display) => (score(display) > score(best) ? display : best))
}

function overlap(one: Electron.Rectangle, other: Electron.Rectangle): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x)
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y)
  // Both sides have to be checked: for rectangles apart in both directions, -10 times -20 would
  // pass for an area of 200.
  return width > 0 && height > 0 ? width * height : 0
}

function distance({ x, y, width, height }: Electron.Rectangle, point: Electron.Point): number {
  // Along each axis the gap is 0 between the edges. For a display of 1920 by 1080 at the origin,
  // the point 1923, 1084 has gaps of 3 and 4, which makes a distance of 5.
  return Math.hypot(Math.max(x - point.x, 0, point.x - x - width), Math.max(y - point.y, 0, point.y - y - height))
}
