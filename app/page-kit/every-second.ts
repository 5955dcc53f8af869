/** Runs at once and at every full second, as long as the page is in sight: for a hidden one nobody counts the seconds. */
export function everySecond(run: () => void): void {
  let timer: ReturnType<typeof setTimeout> | undefined

  function tick() {
    clearTimeout(timer)
    if (!document.hidden) timer = setTimeout(tick, 1000 - (Date.now() % 1000))
    run()
  }
  document.addEventListener('visibilitychange', tick)
  tick()
}
