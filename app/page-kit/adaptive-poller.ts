/**
 * Reads something again and again while it matters: never two reads at once, and no timer while nobody looks.
 * Created stopped. `refresh` asks for the next read, for instance when the page is shown again.
 */
export function createAdaptivePoller({
  run,
  isActive = () => true,
  delay = () => 5000,
  onError = () => {},
  timers = { setTimeout: (run, ms) => setTimeout(run, ms), clearTimeout: (timer) => clearTimeout(timer) },
}: {
  run: () => unknown
  isActive?: () => boolean
  /** Milliseconds until the next read, asked each time. */
  delay?: () => number
  onError?: (error: unknown) => void
  timers?: { setTimeout(run: () => void, ms: number): number; clearTimeout(timer: number): void }
}) {
  let timer: number | undefined
  let running = false
  let stopped = true

  function cancel() {
    if (timer !== undefined) timers.clearTimeout(timer)
    timer = undefined
  }

  function schedule(immediate = false) {
    cancel()
    if (!stopped && !running && isActive()) timer = timers.setTimeout(read, immediate ? 0 : delay())
  }

  async function read() {
    timer = undefined
    if (stopped || !isActive()) return
    running = true
    try {
      await run()
    } catch (error) {
      onError(error)
    } finally {
      running = false
      schedule()
    }
  }

  return {
    start(immediate = false) {
      stopped = false
      schedule(immediate)
    },
    refresh: schedule,
    stop() {
      stopped = true
      cancel()
    },
  }
}
