import { between, fields } from '../../desktop/shared/read'
import { screenScale } from '../../desktop/shared/screen-scale'

/** What stands above slides: the counts, the buttons, and behind them a photographed question. */
export type OverlayKind = 'banner' | 'controls' | 'canvas'

type Box = { x: number; y: number; width: number; height: number }

/** Where an overlay stands on a display, unless somebody has dragged it elsewhere. */
export function presentationGeometry(kind: OverlayKind, { bounds, workArea }: { bounds: Box; workArea: Box }, dragged?: unknown): Box {
  if (kind === 'canvas') return bounds
  const scale = screenScale(bounds)
  const { x, y, width, height } = workArea
  const size =
    kind === 'banner'
      ? { width: Math.round(0.65 * width), height: Math.round(60 * scale) }
      : { width: Math.round(Math.min(332 * scale, width - 32)), height: Math.round(100 * scale) }
  const home =
    kind === 'banner'
      ? { x: x + Math.round((width - size.width) / 2), y: y + 8 }
      : { x: x + width - size.width - 16, y: y + height - size.height - 16 }
  const to = fields(dragged)
  const isPlaced = Number.isFinite(to.x) && Number.isFinite(to.y)
  return keepInside({ ...(isPlaced ? { x: to.x as number, y: to.y as number } : home), ...size }, workArea)
}

/** Nothing can be dragged out of reach. */
export const keepInside = ({ x, y, width, height }: Box, area: Box): Box => ({
  x: Math.round(between(x, area.x, Math.max(area.x, area.x + area.width - width))),
  y: Math.round(between(y, area.y, Math.max(area.y, area.y + area.height - height))),
  width,
  height,
})
