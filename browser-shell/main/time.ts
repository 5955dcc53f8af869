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
/** By how much time has been let pass at once. */
let passed = 0
/** By how much the clock was set before the time, or behind it; `CLOCK_AHEAD` is what all programs of a test share. */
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
  // What Node.js hangs on its own functions, such as their promised form, stays.
  globalThis.setTimeout = Object.assign(setTimeout, startTimer) as typeof startTimer
  globalThis.clearTimeout = clearTimeout as typeof stopTimer
}

/** All that falls due meanwhile happens now, in its order and at its time. */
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

/** A day that passes has some 300,000 of them. */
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

/** For how many milliseconds at a stretch the client has listened to nobody, at worst since this was last asked. */
export function longestBlock(): number {
  const longest = (delays?.max ?? 0) / 1e6
  delays?.reset()
  if (!delays) {
    delays = monitorEventLoopDelay({ resolution: 1 })
    delays.enable()
  }
  return longest
}
