import type { Clock } from '../../desktop/main/clock'

const DAY_MS = 86_400_000
/** A PC on which somebody has mixed up morning and evening is half a day off. Without this leeway, its day would change back and forth. */
const LEEWAY_MS = 3_600_000

/**
 * This PC's clock on the school's day: a class is asked when its bells ring, which go by the PC's own hour, but a PC may be
 * months off, and then the school would know nothing of the day that it is asked about.
 */
export const onSchoolDay = (clock: Clock, schoolTime: () => number): Clock => ({
  ...clock,
  now() {
    const now = clock.now()
    return now - DAY_MS * Math.round((now - schoolTime() - LEEWAY_MS) / DAY_MS)
  },
})
