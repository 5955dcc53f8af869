import { type BrowserWindow, type BrowserWindowConstructorOptions, screen } from 'electron'
import { every } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'
import { createTopmost } from '../../desktop/main/topmost'
import type { Widgets } from '../../widgets/main'

const LET_GO_AFTER_MS = 1200
const LOOK_EVERY_MS = 1000

/**
 * Brings windows with questions before the class, over whatever fills the screen, and a moment later lets others above them
 * again. While the client is locked, they wait.
 */
export function createPresentation(
  { clock, supervision, stage, quit }: Pick<Core, 'clock' | 'supervision' | 'stage' | 'quit'>,
  { floatingWindows }: Pick<Widgets, 'floatingWindows'>,
) {
  const hold = createTopmost(clock)
  const windows = new Set<BrowserWindow>()
  const ready = new WeakSet<BrowserWindow>()
  /** Their pages are still to come, or the client is locked. */
  const waiting = new Set<BrowserWindow>()

  const isSeen = () => [...windows].some((window) => !window.isDestroyed() && window.isVisible() && !window.isMinimized())
  /** What floats on the desktop would lie over the question. */
  const makeRoom = () => floatingWindows.suppress('questions', isSeen())

  function present(window: BrowserWindow): void {
    waiting.delete(window)
    if (window.isDestroyed()) return
    if (!ready.has(window) || supervision.isLocked()) return void waiting.add(window)
    if (window.isMinimized()) window.restore()
    window.show()
    hold(window, { focus: true, letGoAfterMs: LET_GO_AFTER_MS })
  }

  function watch(window: BrowserWindow): BrowserWindow {
    windows.add(window)
    window.on('show', makeRoom)
    window.on('hide', makeRoom)
    window.on('minimize', makeRoom)
    window.on('restore', makeRoom)
    window.once('ready-to-show', () => {
      ready.add(window)
      if (waiting.has(window)) present(window)
    })
    window.once('closed', () => {
      windows.delete(window)
      waiting.delete(window)
      makeRoom()
    })
    return window
  }

  stage.report(() => (isSeen() ? [{ kind: 'question', origin: 'live', state: 'shown' }] : []))
  quit.stopAtQuit(
    every(clock, LOOK_EVERY_MS, () => {
      for (const window of [...waiting]) present(window)
    }),
  )

  /** The one window of its kind, which fills the screen. */
  return function createFullWindow(create: (options: BrowserWindowConstructorOptions) => BrowserWindow) {
    let window: BrowserWindow | undefined
    const current = () => (window && !window.isDestroyed() ? window : undefined)
    return {
      current,
      /** Without `show` it is only made ready, or left as it is. */
      open({ show }: { show: boolean }): BrowserWindow {
        const opened = current() ?? watch(create(wholeScreen()))
        window = opened
        if (show) present(opened)
        return opened
      },
      close(): void {
        const closing = current()
        window = undefined
        closing?.close()
      },
    }
  }
}

export type CreateFullWindow = ReturnType<typeof createPresentation>

const wholeScreen = (): BrowserWindowConstructorOptions => ({
  ...screen.getPrimaryDisplay().bounds,
  show: false,
  frame: false,
  fullscreen: true,
  backgroundColor: '#f3f6f4',
})
