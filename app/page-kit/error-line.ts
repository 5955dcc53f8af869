const timers = new WeakMap<HTMLElement, number>()

/** Says what went wrong on a line of the page's own, where it covers neither words nor buttons. It goes by itself. */
export function showError(line: HTMLElement, text: string, milliseconds = 3000): void {
  line.textContent = text
  line.hidden = false
  clearTimeout(timers.get(line))
  const timer = window.setTimeout(() => {
    line.hidden = true
  }, milliseconds)
  timers.set(line, timer)
}
