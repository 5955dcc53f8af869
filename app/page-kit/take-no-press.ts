/** Children press twice: the second press would land on whatever has come up under the finger meanwhile. */
const REST_MS = 700

const page = document.documentElement
let timer = 0

/**
 * Lets this window take no press, and no key, for a moment. For when it has just come or turned to something else; and
 * after a press that must count once, such as an answer.
 */
export function takeNoPress(): void {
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
