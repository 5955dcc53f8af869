import { tell } from './channels'

/** Lets people pull a floating window to the size they want, by a handle at its lower right corner (`resize-window.css`). */
export function resizeWindow(): void {
  const corner = document.createElement('div')
  corner.className = 'resize-corner'
  corner.title = '拖动调整大小'
  document.body.append(corner)
  let pull: { pointer: number; width: number; height: number } | undefined

  corner.addEventListener('pointerdown', ({ button, pointerId, screenX, screenY }) => {
    if (pull || button !== 0) return
    pull = { pointer: pointerId, width: innerWidth - screenX, height: innerHeight - screenY }
    corner.setPointerCapture(pointerId)
  })
  corner.addEventListener('pointermove', ({ pointerId, screenX, screenY }) => {
    if (pull?.pointer === pointerId) tell('resize-window', { width: pull.width + screenX, height: pull.height + screenY })
  })
  function end({ pointerId }: PointerEvent) {
    if (pull?.pointer !== pointerId) return
    pull = undefined
    tell('save-floating-window-position')
  }
  corner.addEventListener('pointerup', end)
  corner.addEventListener('pointercancel', end)
  corner.style.touchAction = 'none'
}
