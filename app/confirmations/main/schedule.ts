import type { Clock } from '../../desktop/main/clock'
import { chinaDate } from '../../desktop/shared/china-time'
import type { DueSession, KeptConfirmations } from '../shared/confirmation'
import type { ClassRecord } from './class-records'

const RETRY_MS = 30_000
/** How long a question that has waited is tried, when it cannot be opened. */
const TRIED_MS = 5 * 60_000
const KEPT_MS = 30 * 86_400_000

/** Which sessions a class has been asked about, and which comes next. */
export function createSchedule<
  Session extends string,
  Config,
  Kept extends Pick<KeptConfirmations<Config, unknown, unknown>, 'config' | 'fired' | 'passed' | 'waiting'>,
>({ clock, due }: { clock: Clock; due: (config: Config, at: number) => DueSession<Session>[] }) {
  type OwnRecord = ClassRecord<Kept>
  const attempts = new Map<string, { first: number; last: number }>()

  const isAsked = ({ kept }: OwnRecord, { key }: DueSession) => Boolean(kept.fired[key]) || kept.passed.includes(key)

  /** Drops what is older than 30 days from a record by days. */
  function withoutOld<Value>(byDay: Record<string, Value>): Record<string, Value> {
    const oldest = chinaDate(clock.now() - KEPT_MS)
    return Object.fromEntries(Object.entries(byDay).filter(([day]) => day.slice(0, 10) >= oldest))
  }

  return {
    withoutOld,

    /** Notes that a session has had its popup, which does not come by itself any more. */
    noteFired({ kept, file }: OwnRecord, date: string, session: Session): void {
      const key = `${date}:${session}`
      kept.fired = withoutOld({ ...kept.fired, [key]: clock.now() })
      kept.waiting = kept.waiting.filter((each) => each.key !== key)
      void file.save()
    },

    /** Notes what is due while nobody can be asked, to be asked later that day. */
    wait(record: OwnRecord, sessions: readonly DueSession[] = due(record.kept.config, clock.now())): void {
      const { classId, kept, file } = record
      // The minutes in which a question is tried begin once somebody can be asked again.
      for (const { key } of [...kept.waiting, ...sessions]) attempts.delete(classId + key)
      const fresh = sessions.filter((each) => !isAsked(record, each) && !kept.waiting.some(({ key }) => key === each.key))
      if (!fresh.length) return
      kept.waiting = [...kept.waiting, ...fresh]
      void file.save()
    },

    /** Returns the session to ask about now, and notes that it is tried: if that fails, it comes again a little later. */
    next(record: OwnRecord): DueSession<Session> | undefined {
      const { classId, kept } = record
      const now = clock.now()
      const triesOf = ({ key }: DueSession) => attempts.get(classId + key)
      // Clocks are set back and forth: what was tried in the future may be tried again.
      const isResting = (each: DueSession) => Math.abs(now - (triesOf(each)?.last ?? Number.NEGATIVE_INFINITY)) < RETRY_MS
      const isHopeless = (each: DueSession) => Math.abs(now - (triesOf(each)?.first ?? now)) > TRIED_MS
      const waiting = (kept.waiting as DueSession<Session>[]).filter((each) => each.date === chinaDate(now) && !isHopeless(each))
      const found = [...waiting, ...due(kept.config, now)].find((each) => !isAsked(record, each) && !isResting(each))
      if (found) attempts.set(classId + found.key, { first: triesOf(found)?.first ?? now, last: now })
      return found
    },
  }
}
