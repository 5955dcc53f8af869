import type { Connection } from '../../connection/main/connection'
import { isRefusalForNow } from '../../connection/shared/envelope'
import type { Clock } from '../../desktop/main/clock'
import { spreadDelay } from '../../desktop/main/spread'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { between, type Fields, fields, first, firstText, list, number, text } from '../../desktop/shared/read'
import { createEarliest } from './earliest'
import type { LocalRecurringScheduler } from './local-recurring-scheduler'
import type { FetchTimetable } from './timetable'

export const RULE_CREDENTIALS = ['sessionToken', 'accessToken', 'jwt', 'token'] as const

const MINUTE_MS = 60_000
const JITTER_MS = 5000
/** When a school that could not answer is asked again. The next connection may be a day away. */
const RETRY_MS = 10 * MINUTE_MS
/** The times over which the PCs of a school spread their requests for rules. */
const WINDOW_MS = { afterNews: 15_000, longest: 15 * MINUTE_MS, withRules: 5 * MINUTE_MS, withoutRules: 10 * MINUTE_MS }

/** The school's lists of rules; one that it leaves out is empty. */
const KINDS = ['dailySafety', 'scheduledBroadcasts', 'voiceReminders']

/** The news of a class's data after which its rules may have changed. */
const SCOPES = [
  'daily-safety',
  'scheduled-broadcasts',
  'local-recurring-rules',
  'voice-reminders',
  'voiceReminders',
  'schedules',
  'courses',
  'course-schedules',
  'school-schedules',
]

export interface RuleSyncNeeds {
  clock: Clock
  connection: Pick<Connection, 'request' | 'readAuthData' | 'onFrame'>
  scheduler: Pick<LocalRecurringScheduler, 'start' | 'hasRules' | 'replaceSnapshot'>
  fetchTimetable: FetchTimetable
  /** New rules may name pictures and sounds that this PC does not have yet. */
  cacheMedia: () => void
}

/** Brings the school's rules to this PC: soon after each connection and each change, and when a teacher asks. */
export function createRuleSync({ clock, connection, scheduler, fetchTimetable, cacheMedia }: RuleSyncNeeds) {
  let running: Promise<Outcome> | undefined
  const earliest = createEarliest(clock, async (reason) => {
    // What has changed while the school was being asked may not be in its answer.
    await running
    await syncLocalRecurringRules(reason)
  })
  const askLater = () => earliest.after(RETRY_MS, 'retry')

  async function ask(): Promise<Outcome> {
    // Whatever was the reason to ask later, the school knows it by now.
    earliest.stop()
    const classId = text(connection.readAuthData()?.classId)
    if (!classId) return failure('请先登录班级')
    await scheduler.start(classId)
    const answer = await connection.request({
      path: '/desktop/local-recurring-rules',
      query: { classId },
      classId,
      credentials: RULE_CREDENTIALS,
      failed: '服务器同步失败，本机已有规则仍会继续运行',
    })
    if (!answer.success) {
      // What the school refuses, it will refuse again.
      const isRefused = answer.status >= 400 && !isRefusalForNow(answer)
      if (answer.cause !== 'left' && !isRefused) askLater()
      return answer
    }
    const snapshot = fields(answer.data)
    const lists = KINDS.map((kind) => first(snapshot, kind)).filter((rules) => rules !== undefined)
    // An answer without proper lists would leave the class without any rules.
    if (!lists.length || !lists.every(Array.isArray)) {
      askLater()
      return failure('服务器同步失败，本机已有规则仍会继续运行')
    }
    const lessons = await lessonsFor(list(snapshot.voiceReminders))
    if (!lessons.success) {
      askLater()
      return lessons
    }
    const version = firstText(snapshot, 'version', 'updatedAt', 'updated_at')
    await scheduler.replaceSnapshot(classId, { ...snapshot, ...lessons.rows, version })
    if (lessons.isStale) askLater()
    cacheMedia()
    return { success: true }
  }

  /** Fetches the timetable when a reminder comes before each lesson. */
  async function lessonsFor(reminders: readonly unknown[]): Promise<Outcome<{ rows: Fields; isStale?: boolean }>> {
    const goesByLessons = (reminder: unknown) => firstText(reminder, 'reminderType', 'reminder_type').toLowerCase() === 'course'
    if (!reminders.some(goesByLessons)) return { success: true, rows: {} }
    const timetable = await fetchTimetable()
    if (!timetable.success) return timetable
    const { courseRows, schoolRows, isStale } = timetable
    return { success: true, rows: { courseSchedules: courseRows, schoolSchedules: schoolRows }, isStale }
  }

  /** Whoever asks while the school is being asked gets the same answer. */
  function syncLocalRecurringRules(reason: string): Promise<Outcome> {
    running ??= ask()
      .then((outcome) => {
        if (outcome.success) console.info('[local-recurring] synchronized:', reason)
        else console.warn('[local-recurring] synchronization failed; cached rules remain active:', reason, outcome.message)
        return outcome
      })
      .finally(() => (running = undefined))
    return running
  }

  function scheduleLocalRecurringRulesSync(reason: string, windowMs: number): void {
    const delay = spreadDelay(connection.readAuthData(), windowMs, JITTER_MS)
    earliest.after(delay, reason)
    console.info('[local-recurring] sync scheduled:', reason, delay)
  }

  connection.onFrame('identity:accepted', () => {
    scheduleLocalRecurringRulesSync('identity-accepted', scheduler.hasRules() ? WINDOW_MS.withRules : WINDOW_MS.withoutRules)
  })
  connection.onFrame('class.data.updated', (frame) => {
    const scopes = list(frame.scopes)
    if (scopes.length && !scopes.some((scope) => SCOPES.includes(text(scope)))) return
    const given = number(first(frame, 'syncSpreadMs', 'sync_spread_ms'))
    scheduleLocalRecurringRulesSync('realtime-update', given >= 1000 ? between(given, 1000, WINDOW_MS.longest) : WINDOW_MS.afterNews)
  })

  return {
    syncLocalRecurringRules,
    stop: earliest.stop,
  }
}
