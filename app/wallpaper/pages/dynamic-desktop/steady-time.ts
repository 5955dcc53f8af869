let last = 0
let behind = 0

/** The time for what takes turns. It never goes back: a page would stand for as long as the PC's clock was set back. */
export function steadyTime(): number {
  const now = Date.now()
  behind = Math.max(behind, last - now)
  last = now + behind
  return last
}
