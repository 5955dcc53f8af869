import { ipcRenderer } from 'electron'

/** How often use is reported while it goes on. A window is put away only after it was left alone for longer. */
const SAID_AGAIN_MS = 5000

/** Says that somebody works in the page, so that its window stays. */
export function noteUse(): void {
  let saidAt = Number.NEGATIVE_INFINITY
  for (const use of ['pointerdown', 'wheel', 'keydown'] as const) {
    window.addEventListener(
      use,
      () => {
        if (performance.now() - saidAt < SAID_AGAIN_MS) return
        saidAt = performance.now()
        ipcRenderer.send('page-used')
      },
      { capture: true, passive: true },
    )
  }
}
