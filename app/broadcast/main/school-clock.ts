import type { Clock } from '../../desktop/main/clock'
import { parseTime } from '../../desktop/shared/china-time'

/** An answer is on its way for a while. */
const EXACT_MS = 60_000

export type SchoolClock = ReturnType<typeof createSchoolClock>

/**
 * Knows when this PC's clock is ahead, as it often is after a start: the school's times are not to be judged by it then.
 * What somebody sets meanwhile makes no difference.
 */
export function createSchoolClock({ clock }: { clock: Pick<Clock, 'now' | 'steadyNow'> }) {
  let started = Number.NaN
  return {
    /** The school has just said what time it is. */
    note(time: unknown): void {
      const at = parseTime(time)
      if (!Number.isNaN(at)) started = at - clock.steadyNow()
    },
    /** 0 while it is right, behind, or not known to be wrong. */
    aheadMs(): number {
      const ahead = clock.now() - (started + clock.steadyNow())
      return ahead > EXACT_MS ? ahead : 0
    },
  }
}
