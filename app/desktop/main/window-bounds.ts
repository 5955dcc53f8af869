import type { BrowserWindow, BrowserWindowConstructorOptions, Rectangle, Screen } from 'electron'
import { assign } from '../shared/assign'
import { between } from '../shared/read'
import { screenScale } from '../shared/screen-scale'

type NormalBounds = Rectangle & { minWidth: number; minHeight: number }

// Comfortable sizes; a small screen, or one scaled to 150 %, shrinks all of them to what it has.
const NORMAL = {
  main: { width: 1600, height: 960, minWidth: 960, minHeight: 640 },
  login: { width: 1120, height: 700, minWidth: 800, minHeight: 560 },
}

/** Where the main or the login window stands by default: centred, with some of the desktop left around it. */
export function normalWindowBounds(workArea: Rectangle, kind: keyof typeof NORMAL = 'main'): NormalBounds {
  const normal = NORMAL[kind]
  // On a large board without display scaling the window grows, and its page with it. The work area is the screen without its taskbar.
  const scale = screenScale({ width: workArea.width, height: workArea.height + 40 })
  const wanted = { ...normal, width: normal.width * scale, height: normal.height * scale }
  const { width, height, minWidth, minHeight, x = 0, y = 0 } = fitContentWindowOptions(wanted, workArea)
  return { x, y, width, height, minWidth, minHeight }
}

type Fitted<Options> = Options & NormalBounds & { resizable: boolean }

/**
 * A content window may ask for a large canvas; it gets what fits the work area. It can always be resized, unless one sees
 * through it: the system has no handles for such a window, and may stop showing what lies below.
 */
export function fitContentWindowOptions<Options extends BrowserWindowConstructorOptions>(
  options: Options,
  { x: areaX, y: areaY, width: areaWidth, height: areaHeight }: Rectangle,
): Fitted<Options> {
  const across = fitLength({ wanted: options.width || 960, at: options.x, start: areaX, length: areaWidth })
  const down = fitLength({ wanted: options.height || 700, at: options.y, start: areaY, length: areaHeight })
  return {
    ...options,
    x: across.at,
    y: down.at,
    width: across.length,
    height: down.length,
    minWidth: Math.min(options.minWidth || 420, across.length),
    minHeight: Math.min(options.minHeight || 300, down.length),
    resizable: !options.transparent,
  }
}

/** One direction of the fitting: what was wanted within an area that starts at `start` and is `length` long. */
function fitLength({ wanted, at, start, length }: { wanted: number; at?: number; start: number; length: number }) {
  const margin = Math.min(32, Math.floor(length * 0.04))
  const fitted = Math.max(1, Math.min(Math.round(wanted), Math.max(1, Math.floor(length - margin))))
  const first = start + Math.floor(margin / 2)
  const last = start + length - fitted - Math.ceil(margin / 2)
  const place = Number.isFinite(at) ? Math.round(at as number) : start + Math.floor((length - fitted) / 2)
  return { at: Math.max(first, Math.min(place, last)), length: fitted }
}

/** Moves a window just so far that all of it lies in the area. Of a larger one, the upper left lies there. */
export function placeInside({ x, y, width, height }: Rectangle, area: Rectangle): Rectangle {
  return {
    x: between(x, area.x, area.x + Math.max(0, area.width - width)),
    y: between(y, area.y, area.y + Math.max(0, area.height - height)),
    width,
    height,
  }
}

/**
 * Sets the bounds of a window that people cannot resize. The window system does not always give it the size that it
 * is told; it does obey limits.
 */
export function setFixedBounds(window: BrowserWindow, bounds: Rectangle): void {
  window.setMinimumSize(1, 1)
  window.setMaximumSize(bounds.width, bounds.height)
  window.setMinimumSize(bounds.width, bounds.height)
  window.setBounds(bounds)
}

export const overlap = (one: Rectangle, other: Rectangle): boolean =>
  one.x < other.x + other.width && other.x < one.x + one.width && one.y < other.y + other.height && other.y < one.y + one.height

export type WindowPlacement = ReturnType<typeof createWindowPlacement>

/** Applies these rules to the displays of this PC. */
export function createWindowPlacement(screen: Pick<Screen, 'getDisplayMatching' | 'getDisplayNearestPoint' | 'getCursorScreenPoint'>) {
  return {
    /**
     * Fits a window to the display of its live parent, or else to the one under the pointer. The window is larger on a
     * large display without scaling of its own. Every business window goes through here.
     */
    fitBusinessWindowOptions<Options extends BrowserWindowConstructorOptions>(options: Options): Fitted<Options> {
      const parent: BrowserWindow | undefined = options.parent
      const display =
        parent && !parent.isDestroyed()
          ? screen.getDisplayMatching(parent.getBounds())
          : screen.getDisplayNearestPoint(screen.getCursorScreenPoint())
      const scale = screenScale(display.bounds)
      const { width = 960, height = 700 } = options
      return fitContentWindowOptions({ ...options, width: width * scale, height: height * scale }, display.workArea)
    },

    /** Brings a frameless window back that was dragged partly off its screen: it might have nothing left to be caught by. */
    keepOnScreen(window: BrowserWindow): void {
      window.on('moved', () => {
        const bounds = window.getBounds()
        const place = placeInside(bounds, screen.getDisplayMatching(bounds).workArea)
        if (place.x !== bounds.x || place.y !== bounds.y) window.setBounds(place)
      })
    },

    /** Keeps a floating widget on the screen. The width is never changed. */
    validateWindowBounds(x: number, y: number, width: number, height: number): { x: number; y: number; height: number } {
      const { bounds, workArea } = screen.getDisplayNearestPoint({ x: Math.round(x), y: Math.round(y) })
      const right = bounds.x + workArea.width
      const bottom = bounds.y + workArea.height
      const kept = { x, y, height }
      if (x < bounds.x) kept.x = bounds.x + 10
      else if (x + width > right) kept.x = right - width - 10

      if (y < bounds.y) kept.y = bounds.y + 10
      else if (y + height > bottom) {
        kept.y = bottom - height - 10
        if (kept.y < bounds.y + 10) assign(kept, { y: bounds.y + 20, height: workArea.height - 40 })
      }
      if (kept.x !== x || kept.y !== y) console.log('[windows] a widget was brought back onto the screen:', { x, y }, '→', kept)
      return kept
    },
  }
}
