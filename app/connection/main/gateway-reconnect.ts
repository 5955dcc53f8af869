import type { Clock } from '../../desktop/main/clock'

/** A connection that is lost so soon after the school has accepted it costs the school as much as a class that has just logged in. */
const SHORT_LIVED_MS = 60_000

/** When the next connection is made. Only one waits at a time, and each failure makes the wait longer. */
export function createGatewayReconnect({ clock, random, canMove }: { clock: Clock; random: () => number; canMove: boolean }) {
  let cancel: (() => void) | null = null
  let attempts = 0
  let startedAt: number | null = null
  let acceptedAt = Number.NEGATIVE_INFINITY
  /** How many connections the school has accepted one soon after the other. */
  let shortLived = 0

  const isJustAccepted = () => clock.steadyNow() - acceptedAt < SHORT_LIVED_MS
  function startOver(): void {
    attempts = 0
    startedAt = null
    acceptedAt = Number.NEGATIVE_INFINITY
  }

  return {
    isWaiting: () => cancel !== null,
    attempts: () => attempts,

    delayMs(): number {
      const failures = attempts + (isJustAccepted() ? shortLived : 0)
      // With another server to go to, nobody has to wait until this one is back.
      if (canMove) return Math.min(30_000, 1000 * 2 ** Math.min(failures, 4)) + Math.floor(random() * 1000)
      startedAt ??= clock.steadyNow()
      const base = slowBackOff(clock.steadyNow() - startedAt)
      return base + Math.floor(random() * Math.min(30_000, Math.max(5000, base / 2)))
    },

    after(delayMs: number, connect: () => void): void {
      attempts += 1
      console.info(`[gateway] attempt ${attempts} in ${Math.round(delayMs / 1000)} s`)
      cancel = clock.after(delayMs, () => {
        cancel = null
        connect()
      })
    },

    cancel(): void {
      cancel?.()
      cancel = null
    },

    /** Call when a person wants a connection: the waits start over. */
    startOver,
    /** Call when the school has accepted a connection. The waits start over once it has lasted. */
    noteAccepted(): void {
      shortLived = isJustAccepted() ? shortLived + 1 : 0
      startOver()
      acceptedAt = clock.steadyNow()
    },
  }
}

function slowBackOff(elapsedMs: number): number {
  const minutes = elapsedMs / 60_000
  if (minutes < 3) return 30_000
  if (minutes < 5) return 60_000
  return minutes < 30 ? 120_000 : 300_000
}
