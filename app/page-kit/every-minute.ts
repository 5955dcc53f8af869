/**
 * Runs at every full minute, for what changes with the clock, as the current lesson. A page that was out of sight, where
 * timers are slow, follows at once.
 */
export function everyMinute(run: () => void): void {
  function wait() {
    setTimeout(
      () => {
        wait()
        run()
      },
      60_000 - (Date.now() % 60_000),
    )
  }
  wait()
  document.addEventListener('visibilitychange', () => document.hidden || run())
}
