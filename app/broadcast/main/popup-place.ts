import type { BrowserWindow, Rectangle } from 'electron'
import type { Stage } from '../../desktop/main/stage'
import { overlap } from '../../desktop/main/window-bounds'
import { between } from '../../desktop/shared/read'

type Size = Pick<Rectangle, 'width' | 'height'>

const FIRST_SIZE = { width: 400, height: 300 }
const MIN_WIDTH = 300
/** A popup with less than this part of the screen's height shows too little of its text. */
const LEAST_ABOVE = 0.3

/** Gives popups the bottom-right corner, and keeps them off the keys with which the class answers a quiz there. */
export function createPopupPlace({ stage, workArea }: { stage: Pick<Stage, 'now' | 'bannersEnd'>; workArea: () => Rectangle }) {
  /** The size that each popup's page has asked for, once. */
  const sizes = new WeakMap<BrowserWindow, Size>()
  const quizKeys = () => stage.now().find(({ kind, corner }) => kind === 'quiz' && corner)?.corner
  const placeOf = (size: Size) => popupBounds(size, workArea(), quizKeys(), stage.bannersEnd())

  return {
    first: () => popupBounds(FIRST_SIZE, workArea(), quizKeys()),
    /** Takes the size that a popup's page needs. Only the first one counts. */
    fit(window: BrowserWindow, size: Size): void {
      const bounds = placeOf(size)
      if (sizes.has(window) || !bounds) return
      sizes.set(window, size)
      window.setBounds(bounds)
    },
    /** Moves a popup that lies on the keys, or under the banners above them. */
    clearKeys(window: BrowserWindow): void {
      const keys = quizKeys()
      if (!keys) return
      const now = window.getBounds()
      if (!overlap(keys, now) && now.y >= stage.bannersEnd()) return
      const bounds = placeOf(sizes.get(window) ?? FIRST_SIZE)
      if (bounds) window.setBounds(bounds)
    },
  }
}

/** The popup's place in its corner, for the size that its page asks for. It stands beside what is `taken` there. */
function popupBounds({ width, height }: Size, area: Rectangle, taken?: Rectangle, bannersEnd = 0): Rectangle | undefined {
  if (!Number.isFinite(width) || !Number.isFinite(height)) return undefined
  const fitInto = (part: Rectangle, mostHeight: number) =>
    inCorner({ width: Math.round(between(width, MIN_WIDTH, part.width)), height: Math.round(between(height, 1, mostHeight)) }, part)
  const bounds = fitInto(area, area.height - 100)
  if (!taken || !overlap(taken, bounds)) return bounds
  // A title bar stays free: whoever presses twice to close the popup would close the window below, too.
  const mostAbove = taken.y - Math.max(bannersEnd, area.height / 10)
  if (mostAbove < LEAST_ABOVE * area.height) return fitInto({ ...area, width: taken.x }, area.height - 100)
  return fitInto({ ...area, height: taken.y }, mostAbove)
}

const inCorner = ({ width, height }: Size, area: Rectangle) => ({ x: area.width - width, y: area.height - height, width, height })
