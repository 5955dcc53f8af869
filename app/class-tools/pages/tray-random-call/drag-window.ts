import type { TrayRandomCallDrag } from '../../shared/channels'

/** Moves the window with a pointer that is pressed on the panel but on none of `except`; a drag area alone serves only the mouse. */
export function dragWindow(panel: HTMLElement, except: string, drag: (payload: TrayRandomCallDrag) => void) {
  let pointer: number | undefined

  panel.onpointerdown = ({ target, pointerId, pointerType, button, screenX, screenY }) => {
    if (pointer !== undefined || (pointerType === 'mouse' && button !== 0) || (target as Element).closest(except)) return
    pointer = pointerId
    panel.setPointerCapture(pointerId)
    panel.classList.add('grabbed')
    drag({ phase: 'start', screenX, screenY })
  }
  panel.onpointermove = ({ pointerId, screenX, screenY }) => {
    if (pointerId === pointer) drag({ phase: 'move', screenX, screenY })
  }
  const end = (phase: 'end' | 'cancel') => (event: PointerEvent) => {
    if (event.pointerId !== pointer) return
    pointer = undefined
    panel.releasePointerCapture(event.pointerId)
    panel.classList.remove('grabbed')
    drag({ phase })
  }
  panel.onpointerup = end('end')
  panel.onpointercancel = end('cancel')
}
