import type { PointerDrag } from '../desktop/shared/pointer-drag'

/**
 * Tells of a pointer that is pressed on `handle`, but on none of `except`, wherever it goes. For a page that is isolated,
 * whose main part moves the window: the system's own drag areas serve only the mouse.
 */
export function reportDrag(handle: HTMLElement, report: (drag: PointerDrag) => void, except?: string): void {
  let pointer: number | undefined

  handle.onpointerdown = ({ target, pointerId, pointerType, button, screenX, screenY }) => {
    if (pointer !== undefined || (pointerType === 'mouse' && button !== 0) || (except && (target as Element).closest(except))) return
    pointer = pointerId
    handle.setPointerCapture(pointerId)
    handle.classList.add('grabbed')
    report({ phase: 'start', screenX, screenY })
  }
  handle.onpointermove = ({ pointerId, screenX, screenY }) => {
    if (pointerId === pointer) report({ phase: 'move', screenX, screenY })
  }
  const end = (phase: 'end' | 'cancel') => (event: PointerEvent) => {
    if (event.pointerId !== pointer) return
    pointer = undefined
    handle.releasePointerCapture(event.pointerId)
    handle.classList.remove('grabbed')
    report({ phase })
  }
  handle.onpointerup = end('end')
  handle.onpointercancel = end('cancel')
}
