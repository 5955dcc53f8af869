import type { Clock } from '../../desktop/main/clock'
import type { DeadlineUpdate, DisplayWindow } from './desktop-broadcast-queue'

export interface WindowLifetime {
  /** Stops a window's time, or lets it go on. Said again, it lets the seconds on the page stand still, too. */
  standStill(isStill: boolean): void
}

/** Runs a window's time on screen, from when its page has loaded until the queue's deadline or its close. */
export function startBroadcastWindowLifetime<Window extends DisplayWindow>({
  clock,
  queue,
  window,
  durationMs,
  onDeadline,
  close,
}: {
  clock: Clock
  queue: {
    ready(window: Window, durationMs: number, update: DeadlineUpdate): void
    refreshBanner(): void
    standStill(window: Window, isStill: boolean): void
    finishTurn(window: Window): void
  }
  window: Window
  durationMs: number
  /** Tells the page whenever the deadline, or the number of messages that wait, has changed. */
  onDeadline: (deadline: number, waiting: number) => void
  close: () => void
}): WindowLifetime {
  let deadline = Number.NaN
  let waiting = 0
  let cancelEnd = () => {}
  let cancelExpiry = () => {}
  /** When the window's time is over, by the steady clock. */
  let endsAt = 0
  /** What is left of it while it stands still. */
  let restLeft: number | undefined

  window.once('closed', () => {
    cancelEnd()
    cancelExpiry()
  })

  queue.ready(window, durationMs, (newDeadline, nowWaiting, nextExpiry) => {
    if (window.isDestroyed()) return
    cancelExpiry()
    if (nextExpiry < newDeadline) cancelExpiry = clock.after(Math.max(1, nextExpiry - clock.now()), queue.refreshBanner)
    if (newDeadline === deadline && nowWaiting === waiting) return
    deadline = newDeadline
    waiting = nowWaiting
    const left = deadline - clock.now()
    if (left <= 0) return end()
    if (restLeft !== undefined) restLeft = left
    run(left)
  })

  function run(left: number) {
    endsAt = clock.steadyNow() + left
    onDeadline(deadline, waiting)
    cancelEnd()
    if (restLeft === undefined) cancelEnd = clock.after(left, end)
  }

  function end() {
    if (window.isDestroyed()) return
    // The queue keeps the rest of a banner's time, so it must hear of the turn's end before the window goes.
    queue.finishTurn(window)
    close()
  }
  return {
    standStill(isStill) {
      if (window.isDestroyed() || (!isStill && restLeft === undefined)) return
      const left = restLeft ?? Math.max(0, endsAt - clock.steadyNow())
      deadline = clock.now() + left
      restLeft = isStill ? left : undefined
      run(left)
      queue.standStill(window, isStill)
    },
  }
}
