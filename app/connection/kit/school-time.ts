import { chinaDate } from '../../desktop/shared/china-time'
import { ask, follow, hasChannels, listen } from '../../page-kit/channels'
import { everyMinute } from '../../page-kit/every-minute'
import '../shared/school-time-channels'

/** By how many milliseconds this PC's clock is ahead of the school's. */
let ahead = 0
const changed = new Set<() => void>()

/**
 * The time of day at the school, whatever this PC's clock is set to: for the day and the part of the day that a page registers
 * something for.
 */
export const schoolTime = (): number => Date.now() - ahead

/**
 * Calls `run` whenever the school's time turns out to differ from the one that this page went by, the first time soon after the page
 * has opened.
 */
export const onSchoolTime = (run: () => void): void => void changed.add(run)

/** Calls `run` whenever another day has begun at the school, or turns out to be today there, with the day that it was before. */
export function onSchoolDay(run: (before: string) => void): void {
  let day = chinaDate(schoolTime())
  const look = () => {
    const before = day
    day = chinaDate(schoolTime())
    if (day !== before) run(before)
  }
  onSchoolTime(look)
  everyMinute(look)
  listen('class-day-changed', look)
}

/** Asks anew what time it is at the school: for up to a second after somebody has set this PC's clock, a page does not know it. */
export const askSchoolTime = (): Promise<void> =>
  ask('get-clock-ahead').then(learn, (error) => console.warn('[school-time] not asked:', error))

function learn(told: number): void {
  if (told === ahead) return
  ahead = told
  for (const run of changed) run()
}

if (hasChannels) follow(ask('get-clock-ahead'), 'clock-ahead', learn)
