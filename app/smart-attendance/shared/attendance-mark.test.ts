import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { RecordNow } from '../../attendance/shared/records-now'
import { type AttendanceStatus, type Mark, markAfterLook, markBeside, statusOf } from './attendance-mark'

const record = (id: string, status: RecordNow['status'], ...beside: string[]): RecordNow => ({ id, status, at: 0, beside })
const mark = (status: AttendanceStatus, by: Mark['by'], over?: Mark['over']): Mark => ({ status, by, over, at: 0 })

test("a mark counts until the school has a record that is newer than the one it was made over, by the records' ids alone", () => {
  const leave = record('7', 'leave')
  const cases: [what: string, mark: Mark, record: RecordNow | undefined, status: AttendanceStatus][] = [
    ['the same record stands there', mark('present', 'hand', leave), leave, 'present'],
    ['a leave that a phone has registered since', mark('absent', 'camera', null), leave, 'leave'],
    ['such a leave also takes the place of a mark by hand', mark('absent', 'hand', null), leave, 'leave'],
    ['the school has changed that very record', mark('absent', 'hand', record('7', 'late')), record('7', 'present'), 'present'],
    ['an older absence of which the school had not told', { ...mark('late', 'hand', null), at: 1 }, record('7', 'absent'), 'late'],
    ['an older leave of which the school had not told', { ...mark('present', 'everybody', null), at: 1 }, leave, 'leave'],
    ['the leave was taken back', mark('present', 'hand', leave), undefined, 'present'],
    [
      'the leave is over, and an older record counts again',
      mark('late', 'hand', record('7', 'leave', '3 present')),
      record('3', 'present'),
      'late',
    ],
    ['an absence that was marked while the school could not be asked gives way to a leave', mark('absent', 'hand'), leave, 'leave'],
    ['but not to a record that says the pupil is there', mark('absent', 'camera'), record('3', 'present'), 'absent'],
    ['unless that one came later', mark('absent', 'camera'), { ...record('3', 'present'), at: 1 }, 'present'],
    ['one press for everybody, made without the school, changes no leave', { ...mark('present', 'everybody'), at: 1 }, leave, 'leave'],
    ['but a pupil who was marked alone is there', { ...mark('present', 'hand'), at: 1 }, leave, 'present'],
    [
      'the roll itself has stored what somebody has corrected since',
      { ...mark('late', 'hand', null), onItsWay: 'absent' },
      record('7', 'absent'),
      'late',
    ],
    ['somebody else has registered the pupil meanwhile', { ...mark('late', 'hand', null), onItsWay: 'absent' }, leave, 'leave'],
  ]
  for (const [what, made, known, status] of cases) {
    assert.equal(statusOf({ mark: markBeside({ mark: made, record: known }), record: known }), status, what)
  }
  // What somebody registers after the roll's own record is news again.
  const own = markBeside({ mark: { ...mark('late', 'hand', null), onItsWay: 'absent' }, record: record('7', 'absent') })
  assert.equal(markBeside({ mark: own, record: record('8', 'absent') }), undefined)
  // From then on, the mark counts as made over that record.
  const adopted = markBeside({ mark: mark('absent', 'camera'), record: record('3', 'present') })
  assert.equal(markBeside({ mark: adopted, record: record('9', 'present') }), undefined)
})

test('the camera changes nobody who was marked by hand, and an empty seat makes nobody absent who is excused', () => {
  const [present, late, leave] = [record('1', 'present'), record('2', 'late'), record('3', 'leave')]
  type Case = [seen: AttendanceStatus, known: { mark?: Mark; record?: RecordNow }, status: AttendanceStatus]
  const cases: Case[] = [
    ['absent', {}, 'absent'],
    ['present', { mark: mark('absent', 'camera', null) }, 'present'],
    ['present', { mark: mark('absent', 'hand', null) }, 'absent'],
    ['absent', { mark: mark('present', 'everybody', null) }, 'absent'],
    ['absent', { record: present }, 'absent'],
    ['absent', { record: late }, 'late'],
    ['present', { record: late }, 'late'],
    ['present', { mark: mark('late', 'everybody', null) }, 'late'],
    ['absent', { record: leave }, 'leave'],
    ['present', { record: leave }, 'present'],
    // Seen once, and gone again.
    ['absent', { record: leave, mark: mark('present', 'camera', leave) }, 'leave'],
    ['absent', { record: record('4', 'present', '3 leave') }, 'unknown'],
    ['unknown', { record: present }, 'present'],
    ['unknown', { mark: mark('absent', 'camera', null) }, 'unknown'],
  ]
  for (const [seen, known, status] of cases) {
    const after = markAfterLook(known, { status: seen, at: 1, over: known.record ?? null })
    assert.equal(statusOf({ ...known, mark: after }), status, JSON.stringify([seen, known]))
  }
})
