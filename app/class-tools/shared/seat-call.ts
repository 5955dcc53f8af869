const ROLL_MS = 1800
const TICK_MS = 68
/** The mark rests on the drawn seat for a moment before the name is said. */
const REST_MS = 240

export interface SeatCallNeeds {
  /** Runs once after so many milliseconds. */
  after: (ms: number, run: () => void) => void
  random: () => number
  /** The seat that is marked while the mark runs over the class. */
  roll: (seat: string) => void
  /** Called with the drawn seat, once the mark has gone. */
  call: (seat: string) => void
}

/**
 * Calls the seats of a class, each once before any of them comes again. The seat is drawn first: the mark that runs over
 * the class is only for show.
 */
export function createSeatCall({ after, random, roll, call }: SeatCallNeeds) {
  /** Who was not called yet. */
  let left = new Set<string>()
  let running = false

  const anyOf = (seats: readonly string[]) => seats[Math.floor(random() * seats.length)] as string

  return {
    isRunning: () => running,
    /** False when nobody sits there, or while another call runs. */
    start(seats: readonly string[]): boolean {
      if (running || !seats.length) return false
      running = true
      left = new Set(seats.filter((seat) => left.has(seat)))
      if (!left.size) left = new Set(seats)
      const drawn = anyOf([...left])
      left.delete(drawn)

      const order = shuffled(seats, random)
      const ticks = Math.max(Math.ceil(ROLL_MS / TICK_MS), seats.length + 1)
      const tick = (done: number) => {
        const isLast = done === ticks - 1
        roll(isLast ? drawn : (order[done % order.length] as string))
        after(isLast ? REST_MS : TICK_MS, () => (isLast ? end() : tick(done + 1)))
      }
      const end = () => {
        running = false
        call(drawn)
      }
      tick(0)
      return true
    },
  }
}

function shuffled(seats: readonly string[], random: () => number): string[] {
  const order = [...seats]
  for (let last = order.length - 1; last > 0; last--) {
    const other = Math.floor(random() * (last + 1))
    ;[order[last], order[other]] = [order[other] as string, order[last] as string]
  }
  return order
}
