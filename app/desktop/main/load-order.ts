import type { BrowserWindow } from 'electron'
import type { Clock } from './clock'

/** A page that does not come must not hold up all others. */
const LONGEST_WAIT_MS = 5000

/**
 * In which order windows load their pages. An old PC takes its time over all at once: those that nobody sees yet come one
 * after another, when those that people wait for are there.
 */
export function createLoadOrder(clock: Clock) {
  const loading = new Set<BrowserWindow>()
  const waiting = new Map<BrowserWindow, () => void>()

  function begin(window: BrowserWindow, load: () => void): void {
    waiting.delete(window)
    loading.add(window)
    const end = () => {
      loading.delete(window)
      goOn()
    }
    window.webContents.once('did-stop-loading', end)
    window.once('closed', end)
    load()
  }

  function goOn(): void {
    const [next] = waiting
    if (next && loading.size === 0) begin(...next)
  }

  return (window: BrowserWindow, load: () => void, { isUnseen }: { isUnseen: boolean }) => {
    if (!isUnseen) return begin(window, load)
    waiting.set(window, load)
    const beginNow = () => {
      if (waiting.has(window)) begin(window, load)
    }
    window.once('show', beginNow)
    window.once('closed', () => waiting.delete(window))
    // What people see may still open in this turn.
    clock.after(0, goOn)
    clock.after(LONGEST_WAIT_MS, beginNow)
  }
}
