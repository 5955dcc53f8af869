import { every } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'

const LOOK_EVERY_MS = 1000
/** Less than this is how clocks go. */
const LEAST_MOVE_MS = 2000

/** An exam is held by its page. What it cannot see there is that somebody has set the PC's clock. */
export function createExam({ clock, quit, announcer, senders }: Pick<Core, 'clock' | 'quit' | 'announcer' | 'senders'>): void {
  /** Before a clock that nobody can set. */
  const ahead = () => clock.now() - performance.now()
  let known = ahead()
  quit.stopAtQuit(
    every(clock, LOOK_EVERY_MS, () => {
      const moved = Math.round(ahead() - known)
      if (Math.abs(moved) < LEAST_MOVE_MS) return
      known += moved
      announcer.pushToPages(senders.page('exam-display'), 'clock-was-set', moved)
    }),
  )
}
