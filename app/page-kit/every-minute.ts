/** What is now and what is next change by themselves. */
export function everyMinute(run: () => void): void {
  setTimeout(
    () => {
      everyMinute(run)
      run()
    },
    60_000 - (Date.now() % 60_000),
  )
}
