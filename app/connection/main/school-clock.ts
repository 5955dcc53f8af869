import type { Clock } from '../../desktop/main/clock'
import { parseTime } from '../../desktop/shared/china-time'
import { isFields } from '../../desktop/shared/read'
import { isAccepted } from '../shared/envelope'
import type { Http } from './http'

/** An answer that took longer may have waited in a PC that slept, and says what time it was before. */
const FRESH_MS = 15_000

/**
 * Knows the school's time, whatever this PC's clock is set to: schools set it, often by hours. Each answer of the school's own
 * says what time it is.
 */
export function createSchoolClock({ clock }: { clock: Pick<Clock, 'now' | 'steadyNow'> }) {
  /** What the school's clock showed when the steady time began. */
  let start: number | undefined
  return {
    /** The time of day at the school; this PC's own until the school has told it. */
    schoolTime: (): number => (start === undefined ? clock.now() : start + clock.steadyNow()),
    isSchoolTimeKnown: (): boolean => start !== undefined,
    /** Returns an `http` that learns the school's time from the answers of `isSchool` addresses. */
    learnFrom:
      (http: Http, isSchool: (url: string) => boolean): Http =>
      async (request) => {
        const asked = clock.steadyNow()
        const reply = await http(request)
        const now = clock.steadyNow()
        const at = parseTime(reply.headers.date)
        // The log-in page of a school's network answers too, by a clock of its own.
        const isOwnWord = isSchool(request.url) && isAccepted(reply.status) && isFields(reply.body)
        if (isOwnWord && now - asked <= FRESH_MS && !Number.isNaN(at)) start = at - now
        return reply
      },
  }
}
