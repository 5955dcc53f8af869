import { tell } from './channels'

/** Fingers tremble, and children press hard: less than this is a press. */
const SLACK = 10

/**
 * Lets people move a floating window by `handle`, with finger and mouse, at every frame. What stands in `except` is
 * pressed instead. A press that moved the window clicks nothing. The system's own drag areas serve only the mouse.
 */
export function dragWindow(handle: HTMLElement, { except = 'button, input, select, a, .no-drag' } = {}): void {
  let drag: { pointer: number; x: number; y: number; moves: boolean } | undefined

  handle.addEventListener('pointerdown', (event) => {
    if (drag || event.button !== 0 || (except && (event.target as Element).closest(except))) return
    drag = { pointer: event.pointerId, x: event.screenX, y: event.screenY, moves: false }
    // The window follows a little later than the pointer, which may leave it meanwhile.
    handle.setPointerCapture(event.pointerId)
  })
  handle.addEventListener('pointermove', ({ pointerId, screenX, screenY }) => {
    if (drag?.pointer !== pointerId) return
    const [deltaX, deltaY] = [Math.round(screenX - drag.x), Math.round(screenY - drag.y)]
    if (!drag.moves) {
      if (Math.max(Math.abs(deltaX), Math.abs(deltaY)) <= SLACK) return
      drag.moves = true
    }
    if (!deltaX && !deltaY) return
    tell('move-floating-window', { deltaX, deltaY })
    // Without the rounding, or a slow drag would fall behind.
    drag.x += deltaX
    drag.y += deltaY
  })

  function end({ pointerId }: PointerEvent) {
    if (drag?.pointer !== pointerId) return
    if (drag.moves) {
      tell('save-floating-window-position')
      // The click comes right after, or not at all.
      window.addEventListener('click', swallow, { capture: true, once: true })
      setTimeout(() => window.removeEventListener('click', swallow, { capture: true }))
    }
    drag = undefined
  }
  handle.addEventListener('pointerup', end)
  handle.addEventListener('pointercancel', end)
  // A finger that moves would otherwise be taken for scrolling.
  handle.style.touchAction = 'none'
}

const swallow = (event: Event) => event.stopImmediatePropagation()
