import { monitorEventLoopDelay } from 'node:perf_hooks'

interface Wait {
  due: number
  run: () => void
  timer: NodeJS.Timeout
}

const { setTimeout: startTimer, clearTimeout: stopTimer } = globalThis
const realNow = Date.now
const waits = new Map<unknown, Wait>()
let ahead = 0

const now = () => realNow() + ahead

/**
 * Lets tests move the PC's clock on, so that they need not wait for what takes the client minutes. Time runs as ever
 * otherwise. To be called before the client reads the time at all.
 */
export function ownTime() {
  Date.now = now
  const setTimeout = (run: (...given: unknown[]) => void, ms = 0, ...given: unknown[]) => {
    const timer = startTimer(() => fire(timer), ms)
    waits.set(timer, { due: now() + ms, run: () => run(...given), timer })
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
  const end = now() + ms
  for (let next = soonest(); next && next[1].due <= end; next = soonest()) {
    ahead += Math.max(0, next[1].due - now())
    fire(next[0])
  }
  ahead += Math.max(0, end - now())
  for (const [handle, wait] of waits) {
    stopTimer(wait.timer)
    wait.timer = startTimer(() => fire(handle), wait.due - now())
  }
}

const soonest = () => [...waits].sort(([, one], [, other]) => one.due - other.due)[0]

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
