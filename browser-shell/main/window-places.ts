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

/** Windows tells of the end of a move or a change of size only to whoever has done it by hand. */
export function placeByHand(window: BrowserWindow, wanted: Electron.Rectangle) {
  const before = boundsOf(window)
  place(window, wanted)
  const now = boundsOf(window)
  if (now.x !== before.x || now.y !== before.y) window.emit('moved')
  if (now.width !== before.width || now.height !== before.height) window.emit('resized')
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
  if (x !== before.x || y !== before.y) window.emit('move')
  if (width !== before.width || height !== before.height) {
    growViews(window, width - before.width, height - before.height)
    window.emit('resize')
  }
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
