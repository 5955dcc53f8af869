import type * as Electron from 'electron'
import { growViews } from './browser-views'
import { own } from './contents'
import { changed, type WindowState, windows } from './desk'
import { displayMatching, onDisplaysChanged, primary } from './displays'
import type { BrowserWindow } from './windows'

export function boundsOf(window: BrowserWindow): Electron.Rectangle {
  const { place, fill } = window[own]
  if (!fill) return { ...place }
  const { bounds, workArea } = displayMatching(place)
  return { ...(fill === 'maximized' ? workArea : bounds) }
}

export function fill(window: BrowserWindow, how: WindowState['fill']) {
  const before = boundsOf(window)
  window[own].fill = how
  changed(window)
  tellMoved(window, before)
}

export function place(window: BrowserWindow, wanted: Electron.Rectangle) {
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
    growViews(window, width - before.width, height - before.height)
    window.emit('resize')
    window.emit('resized')
  }
}

/** Electron takes no fractions, and no negative zero, which a product or a rounding leaves behind. */
export function whole<Lengths extends object>(lengths: Lengths): Lengths {
  for (const [name, value] of Object.entries(lengths)) {
    if (Number.isInteger(value) && !Object.is(value, -0)) continue
    throw new TypeError(`Error processing argument: ${name} is ${Object.is(value, -0) ? '-0' : value}`)
  }
  return lengths
}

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
