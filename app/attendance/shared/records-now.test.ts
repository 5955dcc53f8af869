import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaMoment } from '../../desktop/shared/china-time'
import { dayPart, recordsNow } from './records-now'

const DATE = '2026-03-04'
const PERIODS = [
  { period_name: '第一节', start_time: '08:00', end_time: '08:40' },
  { period_name: '第二节', start_time: '08:50', end_time: '09:30' },
]
let ids = 0
const row = (status: string, session_type: string, attendance_time: string, more: object = {}) => ({
  ...{ id: ++ids, student_id: 1, attendance_date: DATE, status, session_type, attendance_time },
  ...more,
})

function statusAt(clock: string, records: readonly object[], { leaves = [] as readonly object[], part = clock } = {}) {
  const time = dayPart(chinaMoment(DATE, part))
  const known = recordsNow(records, { overview: { date: DATE, leaves }, periods: PERIODS, time, now: chinaMoment(DATE, clock) })
  return known[1]?.status
}

test("the school's latest record of a part of the day counts, but nobody on leave is absent", () => {
  const absent = row('absent', 'manual', '08:05:00')
  const corrected = row('present', 'morning', '08:20:00')
  const leave = row('leave', 'full_day', '07:30:00', { attendance_unit: 'day' })
  const created = (clock: string, date = DATE) => ({ created_at: new Date(chinaMoment(date, clock)).toISOString() })
  const hours = { attendance_unit: 'hour', start_time: '10:00', duration_minutes: 120 }
  const fromTen = row('leave', 'morning', '08:05:00', { ...hours, ...created('08:05') })
  const cases: [what: string, expected: string | undefined, ...Parameters<typeof statusAt>][] = [
    ['corrected', 'present', '08:30', [corrected, absent]],
    ['another part of the day', undefined, '14:30', [corrected, absent]],
    ['an empty seat of somebody on leave', 'leave', '08:30', [leave, absent]],
    ['somebody on leave who has come and gone again', 'leave', '08:40', [leave, corrected, row('absent', 'manual', '08:35:00')]],
    ['somebody on leave who has come', 'present', '08:30', [leave, absent, corrected]],
    [
      'a record that came in later, though it is of earlier',
      'late',
      '12:10',
      [row('present', 'morning', '11:58:00', created('11:58')), row('late', 'manual', '11:50:00', created('12:05'))],
      { part: '11:50' },
    ],
    [
      'a record of this moment, from a phone whose clock is ahead',
      'late',
      '08:30',
      [row('present', 'morning', '08:20:00', created('08:20')), row('late', 'morning', '08:30:40', created('08:30:01'))],
    ],
    ['a leave that begins later', 'present', '09:50', [row('present', 'morning', '07:40:00', created('07:40')), fromTen]],
    ['such a leave once it has begun', 'leave', '10:15', [row('present', 'morning', '07:40:00', created('08:10')), fromTen]],
    [
      'a roll of before that leave which has come in late',
      'leave',
      '10:35',
      [fromTen, row('present', 'manual', '08:00:00', created('10:31'))],
    ],
    ['somebody who has come during that leave', 'present', '10:15', [fromTen, row('present', 'manual', '10:10:00', created('10:10'))]],
    [
      'a leave that was registered last evening for today',
      'present',
      '21:00',
      [
        row('leave', 'full_day', '20:15:00', { attendance_unit: 'day', ...created('20:15', '2026-03-03') }),
        row('present', 'evening', '19:00:00', created('19:00')),
      ],
    ],
  ]
  for (const [what, expected, ...given] of cases) assert.equal(statusAt(...given), expected, what)
})

test('a leave holds for its days, hours or lessons, and one that names just a part of the day ends with it', () => {
  const lesson = row('leave', 'morning', '07:50:00', { attendance_unit: 'period', period_label: '第二节', period_count: 1 })
  const hours = row('leave', 'morning', '11:00:00', { attendance_unit: 'hour', start_time: '11:00', duration_minutes: 180 })
  const days = { id: 900, student_id: 1, attendance_date: '2026-03-03', start_date: '2026-03-03', end_date: '2026-03-05' }
  const cases: [expected: string | undefined, ...Parameters<typeof statusAt>][] = [
    ['leave', '08:55', [lesson]],
    [undefined, '10:00', [lesson]],
    ['leave', '13:30', [hours]],
    [undefined, '14:30', [hours]],
    ['leave', '11:00', [row('leave', 'morning', '07:50:00')]],
    [undefined, '14:00', [row('leave', 'morning', '07:50:00')]],
    ['leave', '14:00', [row('sick_leave', 'full_day', '07:50:00')]],
    ['leave', '14:00', [], { leaves: [days] }],
    // The roll of the morning is still on view.
    ['leave', '12:03', [row('leave', 'morning', '07:50:00')], { part: '11:50' }],
  ]
  for (const [expected, ...given] of cases) assert.equal(statusAt(...given), expected, JSON.stringify(given))
})
