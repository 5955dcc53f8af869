import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isReceiptCode } from './receipt-code'
import { readPoints, readProgress, readScan, receiptKey } from './receipts'

test('codes of homework are told from others, however they are written', () => {
  const codes = ['HW23456789ABCD', ' hwzzzzzzzzzzzz ', 'HW-0123456789ab', 's00ff00', '{"type":"HOMEWORK_RECEIPT","code":"x"}']
  const others = ['HW23456789ABC0', 'HW23456789ABCI', 'HW2345', 'S00FF0', '"HW23456789ABCD"', '{"type":"login"}', '123456', 'null', '']
  assert.deepEqual([codes.filter((code) => !isReceiptCode(code)), others.filter(isReceiptCode)], [[], []])
})

test('what the school says of a code is read in both ways of writing, with all that may be missing', () => {
  const pupil = { student_id: 7, student_name: '丁诺', receipt_status: 'Submitted' }
  const scan = { submittedCount: 1, totalCount: '46', records: [pupil, { studentId: 8, receiptStatus: 'pending' }] }
  const known = { studentId: '7', name: '丁诺' }
  const first = readScan({ ...scan, matched: [pupil], pointsAdded: [{ points: 0.5 }] })
  assert.deepEqual(first, { submitted: 1, expected: 46, received: [known, known], pupil: known, isRepeated: false, points: 0.5 })
  assert.deepEqual([readScan({ ...scan, alreadySubmitted: [pupil] }).isRepeated, readScan(null).pupil], [true, undefined])
  assert.deepEqual(readProgress({ records: scan.records }), { submitted: 1, expected: 2, received: [known] })
  assert.deepEqual(readPoints({ assignment: { enable_points: true } }), { isOn: true, value: 1 })
  assert.equal(readPoints({ assignment: null }), undefined)
})

test('homework that comes with a name alone lights up nobody who may not have handed it in', () => {
  const pupils = ['王芳', '李娜', '王芳', '张　三'].map((name, index) => ({ name, record: { id: index + 1 } }))
  const keyOf = (name: string, studentId = '') => receiptKey({ studentId, name }, pupils)
  assert.deepEqual([keyOf('王芳', '3'), keyOf('王芳'), keyOf('李娜'), keyOf('张三'), keyOf('赵六')], ['3', '', '2', '4', ''])
})
