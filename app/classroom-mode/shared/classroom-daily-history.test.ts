import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaMoment } from '../../desktop/shared/china-time'
import {
  type ClassroomDailyRow,
  type ClassroomHistoryInput,
  closeDays,
  mergeRows,
  oldestDay,
  readRows,
  recordDaily,
} from './classroom-daily-history'
import { VERSION } from './classroom-evaluation'
import { historyView } from './classroom-launcher-data'
import { createRankingSchedule, readRanking } from './classroom-ranking'

const NOW = chinaMoment('2026-03-02', '08:00')
const DAY_MS = 86_400_000

/** A session in which every valid second had this mark. */
function session(startedAt: number, seconds: number, mark: number, more: Partial<ClassroomHistoryInput> = {}): ClassroomHistoryInput {
  const validMs = seconds * 1000
  const sum = validMs * mark
  const totals = { observedMs: validMs, validMs, qualifiedMs: 0, intensity: sum, continuity: sum, stability: sum }
  const evaluation = { version: VERSION, mode: 'reading', style: 'choral', profile: null, totals } as const
  return { classId: '7', startedAt, deviceKey: 'usb', evaluation, measurementCount: 4, measurementSum: -160, ...more }
}

test('the sessions of a day make one row, each counted once however often it is told', () => {
  let rows = recordDaily([], session(NOW, 300, 80), NOW)
  rows = recordDaily(rows, session(NOW, 600, 80), NOW)
  rows = recordDaily(rows, session(NOW + 1000, 300, 90), NOW)
  rows = recordDaily(rows, session(NOW + 2000, 30, 10), NOW)
  const { score, scoredSeconds, validSeconds, sessions, avgDbfs } = rows[0] as ClassroomDailyRow
  assert.deepEqual(
    { score, scoredSeconds, validSeconds, sessions, avgDbfs },
    { score: 83.3, scoredSeconds: 900, validSeconds: 930, sessions: 3, avgDbfs: -40 },
  )
  assert.equal(rows.length, 1)
  assert.deepEqual(recordDaily([], session(NOW, 0, 0), NOW), [])
})

test('yesterday may still change, and what is older is closed', () => {
  const yesterday = recordDaily([], session(NOW - DAY_MS, 300, 80), NOW)
  assert.equal(yesterday[0]?.date, '2026-03-01')
  assert.ok(yesterday[0]?.sessionTotals)
  assert.deepEqual(recordDaily([], session(NOW - 2 * DAY_MS, 300, 80), NOW), [])
  const later = closeDays(recordDaily(yesterday, session(NOW + DAY_MS, 300, 80), NOW + DAY_MS), NOW + DAY_MS)
  assert.deepEqual(
    later.map(({ date, sessionTotals }) => [date, !!sessionTotals]),
    [
      ['2026-03-03', true],
      ['2026-03-01', false],
    ],
  )
  assert.equal(readRows(later, '7', oldestDay(NOW + 363 * DAY_MS)).length, 2)
  assert.equal(readRows(later, '7', oldestDay(NOW + 364 * DAY_MS)).length, 1)
  assert.equal(readRows([...later, null, { key: 'x' }], '8').length, 0)
})

test("the school's row counts once it holds all of this PC's own", () => {
  const local = recordDaily([], session(NOW, 300, 80), NOW)
  const remote = (taken: number) => local.map((row) => ({ ...row, score: 70, sources: { here: taken } }))
  assert.equal(mergeRows(local, remote(NOW), 'here')[0]?.score, 70)
  assert.equal(mergeRows(local, remote(NOW - 1), 'here')[0]?.score, 80)
  assert.equal(mergeRows(local, remote(NOW), 'elsewhere')[0]?.score, 80)
  // The PC's clock was an hour ahead until now.
  const more = recordDaily(local, session(NOW, 600, 90), NOW - 3600_000)
  assert.equal(mergeRows(more, remote(NOW), 'here')[0]?.score, 90)
})

test('a class sees its days of one kind, and what they come to', () => {
  const rows = recordDaily(recordDaily([], session(NOW - DAY_MS, 600, 80), NOW), session(NOW, 300, 90), NOW)
  const { average, best } = historyView(rows, { mode: 'reading', style: 'choral' })
  assert.deepEqual([average, best], [83.3, 90])
  assert.deepEqual(historyView(rows, { mode: 'reading', style: 'free' }), { rows: [], average: null, best: null })
})

test("the school's comparison is ranked, and an answer that is none is dropped", () => {
  const row = (className: string, score: unknown, validSeconds = 600) => ({ className, score, validSeconds })
  const rows = [row('一班', 80), row('二班', 95), row('三班', 90), row('四班', 90), row('五班', 101), row('六班', 99, 59)]
  const read = readRanking({ version: VERSION, reportedAt: NOW, participants: 6, rank: 2, rows })
  assert.deepEqual(
    read?.rows.map(({ className, rank }) => [className, rank]),
    [
      ['二班', 1],
      ['三班', 2],
      ['四班', 2],
      ['一班', 4],
    ],
  )
  assert.equal(readRanking({ version: 'classroom-relative-3', reportedAt: NOW, rows }), undefined)
  assert.equal(readRanking('<html>'), undefined)
})

test('a session reports itself every three minutes, and at once when something has changed', () => {
  let now = 0
  const schedule = createRankingSchedule({ now: () => now, random: () => 0.4 })
  const taken = (at: number, force?: boolean) => {
    now = at
    return schedule.take(force)
  }
  assert.deepEqual([taken(0), taken(11_000, true), taken(12_000)], [false, false, true])
  assert.deepEqual([taken(13_000), taken(14_000, true), taken(190_000), taken(191_000)], [false, true, false, true])
  schedule.reset()
  assert.equal(taken(192_000, true), false)
})
