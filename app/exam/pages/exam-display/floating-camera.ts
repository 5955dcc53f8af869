import { between } from '../../../desktop/shared/read'

/** Where the camera's panel floats; it sits above the times until somebody has moved it. */
export type Place = { left: number; top: number; width: number }

const MARGIN = 12
const LEAST_WIDTH = 120

/** The nearest place that lies wholly on the screen. `header` is the panel's height beside its picture of 16:9. */
export function placeWithin(screen: { width: number; height: number }, { left, top, width }: Place, header: number): Place {
  const held = Math.max(LEAST_WIDTH, Math.min(width, screen.width - 2 * MARGIN))
  const height = (held * 9) / 16 + header
  return {
    left: between(left, MARGIN, Math.max(MARGIN, screen.width - held - MARGIN)),
    top: between(top, MARGIN, Math.max(MARGIN, screen.height - height - MARGIN)),
    width: held,
  }
}

/** For `pointerdown` on the panel's header: the panel follows the finger until it lets go. */
export function followPointer(event: PointerEvent, from: Place, move: (to: Place) => void): void {
  const header = event.currentTarget as HTMLElement
  if (!event.isPrimary || event.button !== 0 || (event.target as Element).closest('button')) return
  event.preventDefault()
  header.setPointerCapture(event.pointerId)
  const follow = ({ clientX, clientY }: PointerEvent) =>
    move({ ...from, left: from.left + clientX - event.clientX, top: from.top + clientY - event.clientY })
  header.addEventListener('pointermove', follow)
  header.addEventListener('lostpointercapture', () => header.removeEventListener('pointermove', follow), { once: true })
}
