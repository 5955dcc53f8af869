import type { BrowserWindow } from 'electron'
import type { Clock } from './clock'

/** A page that does not come must not hold up all others. */
const LONGEST_WAIT_MS = 5000

/**
 * In which order windows load their pages. All at once would be slow on an old PC: pages that nobody sees yet come one
 * after another, when those that people wait for are there.
 */
export function createLoadOrder(clock: Clock) {
  const loading = new Set<BrowserWindow>()
  const waiting = new Map<BrowserWindow, () => void>()
  let sayFirstCame = () => {}
  const firstPages = new Promise<void>((resolve) => {
    sayFirstCame = resolve
    clock.after(LONGEST_WAIT_MS, resolve)
  })

  function begin(window: BrowserWindow, load: () => void): void {
    const from = performance.now()
    waiting.delete(window)
    loading.add(window)
    const end = () => {
      if (!loading.delete(window)) return
      // The page still makes its first requests and draws. That takes about half as long as its load did, so less on a fast PC.
      clock.after((performance.now() - from) / 2, goOn)
    }
    window.webContents.once('did-stop-loading', end)
    window.once('closed', end)
    load()
  }

  function goOn(): void {
    if (loading.size) return
    const [next] = waiting
    if (next) begin(...next)
    sayFirstCame()
  }

  return {
    firstPages,
    inOrder(window: BrowserWindow, load: () => void, { isUnseen }: { isUnseen: boolean }): void {
      if (!isUnseen) {
        begin(window, load)
        return
      }
      waiting.set(window, load)
      const beginNow = () => {
        if (waiting.has(window)) begin(window, load)
      }
      window.once('show', beginNow)
      window.once('closed', () => waiting.delete(window))
      // Windows that people wait for may still be opened in this turn of the event loop.
      clock.after(0, goOn)
      clock.after(LONGEST_WAIT_MS, beginNow)
    },
  }
}

export type LoadOrder = ReturnType<typeof createLoadOrder>
