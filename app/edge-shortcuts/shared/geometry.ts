import { assign } from '../../desktop/shared/assign'
import { between } from '../../desktop/shared/read'
import type { EdgeShortcutsConfig, Side } from './edge-shortcuts-model'

export type Box = { x: number; y: number; width: number; height: number }

/** A display with the room that the system's own bars leave, and how much larger things are drawn on it. */
export interface EdgeDisplay {
  workArea: Box
  scale: number
}

export interface Placement {
  capsule: Box
  panel: Box
  /** The edge that the handle is at. */
  side: Side
  /** Where the handle stands at either edge of this display. */
  edges: Record<Side, number>
  scale: number
  /** What stands beside the menu, in the same window: at which side of it, and how wide. */
  secondarySide: Side
  secondaryWidth: number
  /** The menu keeps its height when the window grows above or below it. */
  menuHeight: number
  grows: 'up' | 'down'
}

export interface PlacementOptions {
  /** Whether the handle stands at the edge, or where the finger is that drags it. */
  snap?: boolean
  /** How many shortcuts the menu has. */
  entries: number
  /** How wide a second panel beside the menu would like to be. */
  secondary?: number
  /** What stands beside the menu is a long list, and may take all the height above or below, where there is more. */
  isTall?: boolean
}

// On a screen of 1920 × 1080.
const CAPSULE = { width: 20, height: 60 }
const PANEL_WIDTH = 112
const HEADER_AND_FOOTER = 104
const ENTRY = 48
const GAP = 8

/** Where handle and panel stand. The first display is the one to start from; nothing when none has any room. */
export function geometry(
  { dockSide, position }: Pick<EdgeShortcutsConfig, 'dockSide' | 'position'>,
  displays: readonly EdgeDisplay[],
  { snap = true, entries, secondary = 0, isTall = false }: PlacementOptions,
): Placement | undefined {
  const usable = displays.filter(({ workArea: { width, height } }) => width > 0 && height > 0)
  const first = usable[0]
  if (!first) return undefined
  const start = position ?? unmoved(first, dockSide)
  const distances = usable.map((display) => {
    const corners = cornersOn(display)
    return Math.hypot(start.x - between(start.x, corners.left, corners.right), start.y - between(start.y, corners.top, corners.bottom))
  })
  const display = usable[distances.indexOf(Math.min(...distances))] ?? first

  const { workArea: area, scale } = display
  const { left, right, top, bottom } = cornersOn(display)
  const x = Math.round(between(start.x, left, right))
  const side = !position || x - left === right - x ? dockSide : x - left < right - x ? 'left' : 'right'
  const capsule = {
    x: snap ? (side === 'left' ? left : right) : x,
    y: Math.round(between(start.y, top, bottom)),
    width: sized(CAPSULE.width, scale),
    height: Math.min(sized(CAPSULE.height, scale), area.height),
  }

  const width = Math.min(sized(PANEL_WIDTH, scale), area.width)
  // Longer menus scroll: a third of the screen stays free.
  const height = Math.min(Math.floor((area.height * 2) / 3), sized(HEADER_AND_FOOTER + (entries + 1) * ENTRY, scale))
  const within = (at: number, length: number) => between(at, area.x, area.x + area.width - length)
  const panel = {
    x: within(side === 'right' ? capsule.x - width : capsule.x + capsule.width, width),
    y: between(Math.round(capsule.y + capsule.height / 2 - height / 2), area.y, area.y + area.height - height),
    width,
    height,
  }
  const grows = panel.y - area.y >= area.y + area.height - panel.y - panel.height ? ('up' as const) : ('down' as const)
  const wide = widened(panel, display, secondary)
  if (isTall) assign(wide.panel, heightened(panel, area, grows))
  return { capsule, side, edges: { left, right }, scale, menuHeight: height, grows, ...wide }
}

/** Makes room for a second panel: at the left of the menu, else at its right. */
function widened(panel: Box, { workArea: area, scale }: EdgeDisplay, wanted: number) {
  if (!wanted) return { panel, secondarySide: 'left' as const, secondaryWidth: 0 }
  const gap = sized(GAP, scale)
  const secondaryWidth = Math.min(sized(wanted, scale), Math.max(0, area.width - panel.width - gap))
  const width = panel.width + gap + secondaryWidth
  const fitsLeft = panel.x - gap - secondaryWidth >= area.x
  const fitsRight = panel.x + width <= area.x + area.width
  const x = fitsLeft ? panel.x - gap - secondaryWidth : fitsRight ? panel.x : between(panel.x, area.x, area.x + area.width - width)
  return { panel: { ...panel, x, width }, secondarySide: fitsLeft || !fitsRight ? ('left' as const) : ('right' as const), secondaryWidth }
}

const heightened = ({ y, height }: Box, area: Box, grows: Placement['grows']) =>
  grows === 'up' ? { y: area.y, height: y + height - area.y } : { y, height: area.y + area.height - y }

const sized = (length: number, scale: number) => Math.round(length * scale)

/** Where the handle's upper left corner may be. */
function cornersOn({ workArea: { x, y, width, height }, scale }: EdgeDisplay) {
  return {
    left: x,
    right: x + Math.max(0, width - sized(CAPSULE.width, scale)),
    top: y,
    bottom: y + Math.max(0, height - sized(CAPSULE.height, scale)),
  }
}

/** Where a handle stands that nobody has moved: low enough for a child, and clear of what programs have in their corners. */
function unmoved(display: EdgeDisplay, dockSide: Side) {
  const { left, right } = cornersOn(display)
  const { y, height } = display.workArea
  return { x: dockSide === 'left' ? left : right, y: Math.round(y + 0.65 * height) }
}
