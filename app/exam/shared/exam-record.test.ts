import assert from 'node:assert/strict'
import { test } from 'node:test'
import { config, create } from './exam-display-model'
import { followMoves, nameClass, newRecord, readRecord, writeRecord } from './exam-record'

const exam = { name: '月考', subject: '物理', duration: 60, theme: 'navy' }

function mode(id: string) {
  const read = config(exam)
  assert.ok(read.success)
  return { ...read.result, id }
}

test('a class finds its exam, its form and its own modes as it left them', () => {
  const session = create(exam, { now: 1_800_000_000_000 })
  assert.ok(session.success)
  const fresh = newRecord()
  const record = {
    ...fresh,
    selected: 'custom-1-a',
    draft: { ...fresh.draft, subject: '', duration: '45', startMode: 'scheduled' as const, startTime: '08:30' },
    customModes: [mode('custom-1-a')],
    session: session.result,
    clockMoves: 5000,
    className: '三年级二班',
  }
  assert.deepEqual(readRecord(writeRecord(record)), { ...record, hadOldColours: false })
})

test('in a new school year the form names the class anew, but for a room that somebody has typed', () => {
  const inRoom = (room: string) => ({
    ...newRecord(),
    draft: { ...newRecord().draft, room },
    customModes: [{ ...mode('custom-1-a'), room }],
  })
  const nextYear = (room: string) => {
    const stored = readRecord(writeRecord(nameClass(inRoom(room), '七年级二班')))
    const { draft, customModes } = nameClass(stored, '八年级二班')
    return [draft.room, customModes[0]?.room]
  }
  assert.deepEqual(['七年级二班', '多功能厅', ''].map(nextYear), [
    ['八年级二班', '八年级二班'],
    ['多功能厅', '多功能厅'],
    ['八年级二班', ''],
  ])
})

test('an exam has as much time left as before, however the clock was set while its page was away', () => {
  const start = 1_800_000_000_000
  const session = create(exam, { now: start })
  assert.ok(session.success)
  const record = { ...newRecord(), session: session.result, clockMoves: 5000 }
  const later = followMoves(record, -3_595_000, start + 60_000 - 3_600_000)
  assert.deepEqual([later.session?.endAt, later.clockMoves], [session.result.endAt - 3_600_000, -3_595_000])
  assert.equal(followMoves({ ...record, clockMoves: undefined }, 7000, start + 60_000).session, session.result)
})

test('what is no exam any more is left out of what was stored', () => {
  const modes = [
    mode('custom-1'),
    mode('other-1'),
    { id: 'custom-2', subject: '物理' },
    ...Array.from({ length: 32 }, (_, n) => mode(`custom-x${n}`)),
  ]
  const stored = { version: 1, paletteVersion: 2, stage: 'college', draft: 'none', customModes: modes, session: { startAt: 1 } }
  const record = readRecord(JSON.stringify(stored))
  assert.deepEqual([record.stage, record.draft, record.session], ['middle', newRecord().draft, null])
  assert.equal(record.customModes.length, 28)
  assert.throws(() => readRecord('{"version":1'), SyntaxError)
})

test('exams that were stored before the present colours get the blackboard', () => {
  const record = readRecord(JSON.stringify({ version: 1, draft: { theme: 'desktop' }, customModes: [mode('custom-1')] }))
  assert.deepEqual([record.hadOldColours, record.draft.theme, record.customModes[0]?.theme], [true, 'blackboard', 'blackboard'])
})
