import { REST_MS, restWindow } from './resting-places'

const page = document.documentElement
let timer = 0

/**
 * Lets this window take no press, and no key, for a moment: for when it has just come, or has turned to something else by
 * itself. After a press, the place that was pressed rests without being told (`resting-places.ts`).
 */
export function takeNoPress(milliseconds = REST_MS): void {
  restWindow(milliseconds)
  page.classList.add('resting')
  clearTimeout(timer)
  timer = window.setTimeout(() => page.classList.remove('resting'), milliseconds)
}

/** Closes a dialog that nobody has just closed by hand: the page below gets no press that was meant for it. */
export function endDialog(dialog: HTMLDialogElement): void {
  if (!dialog.open) return
  takeNoPress()
  dialog.close()
}

document.addEventListener('visibilitychange', () => {
  if (!document.hidden) takeNoPress()
})
