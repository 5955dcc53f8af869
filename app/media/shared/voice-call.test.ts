import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createCallDuration, formatCallDuration, resolveStudent, withSeatNumbers } from './voice-call'

test('pupils of the school’s list get the seats that this PC knows, unless the school names them', () => {
  const local = [
    { id: '7', seat_no: 12 },
    { student_id: 8, seatNumber: '13' },
    { id: 9, seat_number: 14 },
  ]
  const rows = [{ id: 7 }, { id: '8', name: '丁诺' }, { id: 9, seatNumber: 3 }, { id: 10 }, { id: 9, seatNumber: '' }, null]
  assert.deepEqual(withSeatNumbers(rows, local), [
    { id: 7, seatNumber: '12' },
    { id: '8', name: '丁诺', seatNumber: '13' },
    { id: 9, seatNumber: '3' },
    { id: 10 },
    { id: 9, seatNumber: '' },
  ])
  assert.deepEqual(withSeatNumbers('garbage', local), [])
})

test('a number finds who asks for the teacher, and a chosen name decides between two', () => {
  const rows = [
    { id: 1, seatNumber: '5', number: 2024 },
    { id: 2, seat_number: 6 },
    { id: 3, number: '5' },
  ]
  const cases: [number: string, selected: string, found: object][] = [
    ['', '', {}],
    ['', '2', { studentId: '2' }],
    [' 6 ', '', { studentId: '2' }],
    ['5', '', { error: '该号码对应多人，请选择学生姓名' }],
    ['5', '3', { studentId: '3' }],
    ['6', '3', { studentId: '2' }],
    ['99', '', { error: '未找到该座位号或学号，请选择姓名或清空后直接呼叫' }],
  ]
  for (const [number, selected, found] of cases) assert.deepEqual(resolveStudent(rows, number, selected), found, `${number}/${selected}`)
})

test('a call’s duration stands still once it is over', () => {
  assert.deepEqual([3_599_999, 3_600_000, 360_000_000, -5, Number.NaN].map(formatCallDuration), [
    '59:59',
    '01:00:00',
    '100:00:00',
    '00:00',
    '00:00',
  ])
  let now = 0
  const duration = createCallDuration(() => now)
  duration.stop()
  assert.equal(duration.value(), undefined)
  duration.start()
  now = 61_000
  duration.stop()
  now = 99_000
  assert.equal(duration.value(), '01:01')
})
