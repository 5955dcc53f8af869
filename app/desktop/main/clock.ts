/** Time, passed in wherever something waits, so that tests need not. */
export interface Clock {
  /** The time of day by this PC's clock, which people and schools set, often by hours: only for what has a date or an hour. */
  now(): number
  /** Milliseconds that only ever grow, whatever the clock is set to: for how long something lasts, waits or has been silent. */
  steadyNow(): number
  /** Runs once after `ms`; returns what cancels it. */
  after(ms: number, run: () => void): () => void
}

/** The platform's longest timer; a longer one would run at once. */
const LONGEST_WAIT_MS = 2 ** 31 - 1

export const systemClock: Clock = {
  now: Date.now,
  steadyNow: () => Math.round(performance.now()),
  after(ms, run) {
    const timer = setTimeout(run, Math.min(ms, LONGEST_WAIT_MS))
    return () => clearTimeout(timer)
  },
}

/** Turns a moment of `steadyNow` into the time of day, by what this PC's clock shows now. 0 stands for no moment, and stays 0. */
export const timeOfDay = ({ now, steadyNow }: Pick<Clock, 'now' | 'steadyNow'>, moment: number): number =>
  moment && now() - (steadyNow() - moment)

/** Resolves after `ms`, or once `signal` says that nobody waits any more. */
export function pause(clock: Clock, ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      cancel()
      signal?.removeEventListener('abort', end)
      resolve()
    }
    const cancel = clock.after(signal?.aborted ? 0 : ms, end)
    signal?.addEventListener('abort', end)
  })
}

/** Runs every `ms` until the returned function is called; the next wait starts when the run begins. */
export function every(clock: Clock, ms: number, run: () => void): () => void {
  let cancel = clock.after(ms, tick)
  function tick() {
    cancel = clock.after(ms, tick)
    run()
  }
  return () => cancel()
}
