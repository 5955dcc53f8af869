import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseSmartAttendancePayload, runsByItself, type SmartAttendanceSession, sessionOf } from './session'

const own = { classId: '7', className: '三年级二班', schoolId: '1', schoolName: '实验小学' }
const read = (command: object) => parseSmartAttendancePayload(command)

test('the innermost record of a command wins, and what cannot be read does not count', () => {
  const command = { classId: '9', mode: 'manual', metadata: { class_id: 8, mode: 'auto', deviceId: 'front' }, content: '{"class_id":7}' }
  const { classId, mode, deviceId } = read(command)
  assert.deepEqual([classId, mode, deviceId], ['7', 'auto', 'front'])
  assert.deepEqual(read({ ...command, content: '{broken' }).classId, '8')
  assert.deepEqual(sessionOf(read({}), own).classId, '7')
})

test('a command decides who takes the roll, and what its page does', () => {
  const at = (id: string) => ({ sessionUuid: id })
  const cases: [command: object, byItself: boolean, does: Partial<SmartAttendanceSession>][] = [
    [{ mode: 'manual' }, false, { manualMode: true, autoMode: false, reviewRequired: false }],
    [{ ...at('a') }, false, { manualMode: false, autoMode: false, snapshotOnly: false, sessionId: 'a' }],
    [
      { ...at('a'), attendance_mode: 'single_photo' },
      true,
      { mode: 'single_photo', singleFrameMode: true, autoMode: true, reviewRequired: true },
    ],
    [{ ...at('a'), autoMode: true }, true, { mode: 'auto', autoMode: true, singleFrameMode: false }],
    [{ ...at('a'), mode: 'auto', snapshotOnly: true }, true, { snapshotOnly: true, autoMode: false, reviewRequired: false }],
  ]
  for (const [command, byItself, does] of cases) {
    const said = read(command)
    assert.equal(runsByItself(said), byItself, JSON.stringify(command))
    const session = sessionOf(said, own, { hidden: byItself })
    assert.deepEqual({ ...session, ...does }, session, JSON.stringify(command))
  }
})
