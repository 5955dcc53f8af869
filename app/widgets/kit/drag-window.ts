import { tell } from '../../page-kit/channels'

/** Fingers tremble, and children press hard: less than this is a press. */
const SLACK = 10

/**
 * Lets people drag a floating window by its `panel`, with a finger or the mouse: the system's own drag areas serve only the mouse.
 * Buttons and fields in it are pressed instead, unless they have the class `grip`. A press that has moved the window clicks nothing.
 */
export function dragWindow(panel: HTMLElement): void {
  let drag: { pointer: number; x: number; y: number; moves: boolean } | undefined

  panel.addEventListener('pointerdown', ({ button, pointerId, screenX, screenY, target }) => {
    if (drag || button !== 0 || (target as Element).closest(':is(button, input, select, a):not(.grip), .no-drag')) return
    drag = { pointer: pointerId, x: screenX, y: screenY, moves: false }
  })
  // The window follows a little later than the pointer, which may leave the panel meanwhile.
  window.addEventListener('pointermove', ({ pointerId, screenX, screenY }) => {
    if (drag?.pointer !== pointerId) return
    const [deltaX, deltaY] = [Math.round(screenX - drag.x), Math.round(screenY - drag.y)]
    drag.moves ||= Math.max(Math.abs(deltaX), Math.abs(deltaY)) > SLACK
    if (!drag.moves || (!deltaX && !deltaY)) return
    tell('move-floating-window', { deltaX, deltaY })
    // The window moves by whole pixels, and what is left over counts at the next move: a slow drag would fall behind otherwise.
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
  window.addEventListener('pointerup', end)
  window.addEventListener('pointercancel', end)
  // A finger that moves would otherwise be taken for scrolling.
  panel.style.touchAction = 'none'
}

const swallow = (event: Event) => event.stopImmediatePropagation()
