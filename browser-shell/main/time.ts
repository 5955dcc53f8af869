import { monitorEventLoopDelay, performance } from 'node:perf_hooks'
import { readDateFrom } from '../read-date-from'

interface Wait {
  due: number
  run: () => void
  timer: NodeJS.Timeout
}

const { setTimeout: startTimer, clearTimeout: stopTimer } = globalThis
const realNow = Date.now
const waits = new Map<unknown, Wait>()
/** How many milliseconds `passTime` has skipped so far. */
let passed = 0
/** By how many milliseconds the clock was set ahead, or back when negative. `CLOCK_AHEAD` holds for all programs of a test. */
const common = Number(process.env.CLOCK_AHEAD ?? 0)
let set = common

/** What timers go by. */
const time = () => realNow() + passed
const now = () => time() + set
/** By how many milliseconds the PC's clock is ahead of the real one. */
export const clockAhead = () => passed + set

/**
 * Lets tests move the PC's clock, so that they need not wait for what takes the client minutes. Time runs as ever
 * otherwise. To be called before the client reads the time at all.
 */
export function ownTime() {
  readDateFrom(now)
  const realPerformance = performance.now.bind(performance)
  // Node.js 16 lets nobody assign it.
  Object.defineProperty(performance, 'now', { value: () => realPerformance() + passed, configurable: true, writable: true })
  const setTimeout = (run: (...given: unknown[]) => void, ms = 0, ...given: unknown[]) => {
    const timer = startTimer(() => fire(timer), ms)
    waits.set(timer, { due: time() + ms, run: () => run(...given), timer })
    return timer
  }
  const clearTimeout = (timer: unknown) => {
    stopTimer(waits.get(timer)?.timer)
    waits.delete(timer)
  }
  // Keeps what Node.js attaches to its own functions, such as their versions with a promise.
  globalThis.setTimeout = Object.assign(setTimeout, startTimer) as typeof startTimer
  globalThis.clearTimeout = clearTimeout as typeof stopTimer
}

/** Skips `ms` milliseconds. All that falls due meanwhile happens now, in its order, and reads the time at which it is due. */
export function passTime(ms: number) {
  const end = time() + ms
  for (let next = soonest(); next && next[1].due <= end; next = soonest()) {
    passed += Math.max(0, next[1].due - time())
    fire(next[0])
  }
  passed += Math.max(0, end - time())
  for (const [handle, wait] of waits) {
    stopTimer(wait.timer)
    wait.timer = startTimer(() => fire(handle), wait.due - time())
  }
}

export function setClock(ahead: number) {
  set = common + ahead
}

/** Looks at each wait once and sorts nothing: a day that is skipped has some 300,000 of them. */
function soonest() {
  let first: [handle: unknown, wait: Wait] | undefined
  for (const entry of waits) if (!first || entry[1].due < first[1].due) first = entry
  return first
}

function fire(handle: unknown) {
  const wait = waits.get(handle)
  waits.delete(handle)
  stopTimer(wait?.timer)
  wait?.run()
}

let delays: ReturnType<typeof monitorEventLoopDelay> | undefined

/** The longest time, in milliseconds, for which the client was blocked since the last call. The first call begins to measure. */
export function longestBlock(): number {
  const longest = (delays?.max ?? 0) / 1e6
  delays?.reset()
  if (!delays) {
    delays = monitorEventLoopDelay({ resolution: 1 })
    delays.enable()
  }
  return longest
}
