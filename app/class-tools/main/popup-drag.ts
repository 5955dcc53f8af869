import type { BrowserWindow, Rectangle, Screen } from 'electron'
import { placeInside } from '../../desktop/main/window-bounds'
import { fields } from '../../desktop/shared/read'

/** Lets a page move its own window by the pointer, as far as the screen reaches. */
export function createPopupDrag({
  popup,
  screen,
}: {
  popup: () => Pick<BrowserWindow, 'getBounds' | 'setBounds'> | null
  screen: Pick<Screen, 'getDisplayNearestPoint'>
}) {
  let start: { x: number; y: number; bounds: Rectangle } | null = null

  function boundsAt(from: NonNullable<typeof start>, pointer: { x: number; y: number }): Rectangle {
    const { width, height } = from.bounds
    const x = Math.round(from.bounds.x + pointer.x - from.x)
    const y = Math.round(from.bounds.y + pointer.y - from.y)
    const middle = { x: Math.round(x + width / 2), y: Math.round(y + height / 2) }
    const { workArea } = screen.getDisplayNearestPoint(middle)
    // The size is said again each time: a display of another scale would round it a little further at every move.
    return placeInside({ x, y, width, height }, workArea)
  }

  return (said: unknown) => {
    const { phase, screenX, screenY } = fields(said)
    if (phase === 'end' || phase === 'cancel') start = null
    const window = popup()
    const pointer = { x: Number(screenX), y: Number(screenY) }
    if (!window || typeof screenX !== 'number' || typeof screenY !== 'number' || !Number.isFinite(screenX + screenY)) return
    if (phase === 'start') start = { ...pointer, bounds: window.getBounds() }
    if (phase === 'move' && start) window.setBounds(boundsAt(start, pointer))
  }
}
