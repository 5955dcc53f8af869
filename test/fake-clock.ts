import type { Clock } from '../app/desktop/main/clock'

/** Time that moves only when told to. What a timer starts is let run before time goes on. */
export function createFakeClock(start = 0) {
  let time = start
  /** By how much the PC's clock was set. */
  let setBy = 0
  let timers: { at: number; run: () => void }[] = []
  const settle = () => new Promise<void>((resolve) => setImmediate(resolve))
  const clock: Clock = {
    now: () => time,
    steadyNow: () => time - setBy,
    after(ms, run) {
      const timer = { at: time + Math.max(0, ms), run }
      timers.push(timer)
      return () => {
        timers = timers.filter((other) => other !== timer)
      }
    },
  }
  return {
    ...clock,
    /** How many timers wait. */
    waiting: () => timers.length,
    settle,
    /** Somebody sets the PC's clock, which no timer follows. */
    set(by: number) {
      time += by
      setBy += by
      for (const timer of timers) timer.at += by
    },
    async advance(ms: number) {
      const end = time + ms
      await settle()
      for (;;) {
        const due = timers.filter((timer) => timer.at <= end).sort((a, b) => a.at - b.at)[0]
        if (!due) break
        timers = timers.filter((timer) => timer !== due)
        time = due.at
        due.run()
        await settle()
      }
      time = end
    },
  }
}
