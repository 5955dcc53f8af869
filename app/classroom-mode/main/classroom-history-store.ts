import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { oneAtATime } from '../../desktop/main/one-at-a-time'
import { spreadDelay } from '../../desktop/main/spread'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { fields, number, text } from '../../desktop/shared/read'
import type { ClassroomHistoryView } from '../shared/channels'
import { type ClassroomDailyRow, mergeRows, oldestDay, readRows } from '../shared/classroom-daily-history'
import { VERSION } from '../shared/classroom-evaluation'
import type { ClassroomRecord, ClassroomRecords } from './classroom-records'

/** The credentials are tried in this order. The class's own come first, since a teacher's session may have ended meanwhile. */
const CREDENTIALS = ['classToken', 'classCode', 'token', 'sessionToken', 'accessToken', 'jwt']
const ANSWER_MS = 8000
const SYNC_EVERY_MS = 30_000
/** When to ask again after a refusal. The times are spread, so that the classrooms of a school come one by one. */
const ASK_AGAIN = { afterMs: 120_000, windowMs: 120_000, jitterMs: 10_000 }
/** As many rows as the school takes at once. */
const BATCH = 32

export type ClassroomHistory = ReturnType<typeof createClassroomHistory>

/** Keeps how a class did on each day, and brings it to the school sooner or later. */
export function createClassroomHistory(
  { clock }: Pick<Core, 'clock'>,
  {
    connection,
    records,
    changed,
  }: {
    connection: Pick<Connection, 'request' | 'readAuthData' | 'schoolTime'>
    records: ClassroomRecords
    changed: () => void
  },
) {
  let lastTryAt = Number.NEGATIVE_INFINITY
  let cancelNextTry = () => {}

  const waiting = ({ kept }: ClassroomRecord): ClassroomDailyRow[] =>
    kept.local.filter(({ key, updatedAt }) => (kept.synced[key] ?? 0) < updatedAt)

  function view(): ClassroomHistoryView {
    const record = records.own()
    if (!record) return { classId: '', rows: [], syncedAt: 0, pending: 0 }
    const { classId, kept } = record
    return { classId, rows: mergeRows(kept.local, kept.remote, records.source()), syncedAt: kept.syncedAt, pending: waiting(record).length }
  }

  /** Sends rows to the school, and takes the rows that it has from all its PCs. Returns what went wrong, or undefined. */
  async function exchange(record: ClassroomRecord, batch: readonly ClassroomDailyRow[]): Promise<string | undefined> {
    const { classId, kept, file } = record
    const source = records.source()
    const body = { version: VERSION, classId, source, rows: batch.map(({ sessionTotals: _own, ...row }) => row) }
    let refusal = '历史同步暂不可用，已保存在本地'
    for (const credential of CREDENTIALS) {
      const path = '/classroom-ranking/history-v4/sync'
      const answer = await connection.request({ method: 'POST', path, body, classId, credentials: [credential], timeoutMs: ANSWER_MS })
      if (!answer.success) {
        // The login has no such credential, or the school takes another one.
        if (answer.cause === 'left' || answer.status === 401 || answer.status === 403) continue
        refusal = answer.cause === 'refused' && answer.status ? answer.message : refusal
        return refusal
      }
      const remote = fields(answer.data).rows
      if (!Array.isArray(remote)) return refusal
      kept.remote = readRows(remote, classId, oldestDay(connection.schoolTime()))
      const taken = new Map(kept.remote.map((row) => [row.key, number(fields(row.sources)[source]) || 0]))
      const isTaken = ({ key, updatedAt }: ClassroomDailyRow) => (taken.get(key) ?? 0) >= updatedAt
      kept.synced = Object.fromEntries(kept.local.filter(isTaken).map(({ key, updatedAt }) => [key, updatedAt]))
      void file.save()
      if (!batch.every(isTaken)) return '后台尚未确认部分历史，记录已保留在本机'
      kept.syncedAt = clock.now()
      return undefined
    }
    return refusal
  }

  const sync = oneAtATime(async (): Promise<Outcome<{ view: ClassroomHistoryView }>> => {
    const record = records.own()
    if (!record) return failure('请先登录班级')
    lastTryAt = clock.steadyNow()
    cancelNextTry()
    // Rows that change while these are on their way wait for the next time.
    const rows = waiting(record)
    let problem: string | undefined
    for (let from = 0; !problem && (from === 0 || from < rows.length); from += BATCH)
      problem = await exchange(record, rows.slice(from, from + BATCH))
    if (records.own() !== record) return failure('班级已切换')
    changed()
    // Nothing else may cause another attempt for hours, as long as the connection stands and the class does not read.
    if (problem && waiting(record).length) {
      const wait = ASK_AGAIN.afterMs + spreadDelay(connection.readAuthData(), ASK_AGAIN.windowMs, ASK_AGAIN.jitterMs)
      cancelNextTry = clock.after(wait, () => void sync())
    }
    return problem ? failure(problem) : { success: true, view: view() }
  })

  return {
    view,
    sync,
    /** Call when a session has ended. An upload that is under way does not have its last row yet, so that another one follows. */
    async flush(): Promise<void> {
      await sync()
      const record = records.own()
      if (record && waiting(record).length) await sync()
    },
    /** Call when rows have changed by themselves: it synchronises, but not more often than the school likes. */
    syncSoon(): void {
      if (clock.steadyNow() - lastTryAt >= SYNC_EVERY_MS) void sync()
    },
    /** How the class read today, for its wallpaper. */
    today(date: string) {
      const rows = view().rows.filter((row) => row.mode === 'reading' && row.date === date && row.score !== null)
      return rows.map(({ score, validSeconds }) => ({ score: Number(score), validSeconds, date: text(date) }))
    },
  }
}
