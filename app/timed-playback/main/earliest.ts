import type { Clock } from '../../desktop/main/clock'

/**
 * Runs something at the earliest of the moments at which somebody wants it. A later wish does not put it off: where the line is cut
 * every few minutes, it would never come.
 */
export function createEarliest(clock: Clock, run: (reason: string) => void) {
  let dueAt = Number.POSITIVE_INFINITY
  let cancel = () => {}

  function stop(): void {
    cancel()
    dueAt = Number.POSITIVE_INFINITY
  }

  return {
    after(ms: number, reason: string): void {
      const at = clock.steadyNow() + ms
      if (at >= dueAt) return
      cancel()
      dueAt = at
      cancel = clock.after(ms, () => {
        dueAt = Number.POSITIVE_INFINITY
        run(reason)
      })
    },
    /** Drops all wishes. */
    stop,
  }
}
