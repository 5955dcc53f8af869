import { forgetPress, REST_MS } from './press-once'

const page = document.documentElement
let timer = 0

/**
 * Lets this window take no press, and no key, for a moment: for when it has just come, or has turned to something else by
 * itself. After a press, the place that was pressed rests without being told (`press-once.ts`).
 */
export function takeNoPress(): void {
  // Else the place that was pressed would rest once more, after the window.
  forgetPress()
  page.classList.add('resting')
  clearTimeout(timer)
  timer = window.setTimeout(() => page.classList.remove('resting'), REST_MS)
}

document.addEventListener('visibilitychange', () => {
  if (!document.hidden) takeNoPress()
})
window.addEventListener(
  'keydown',
  (event) => {
    if (!page.classList.contains('resting')) return
    event.preventDefault()
    event.stopImmediatePropagation()
  },
  { capture: true },
)
