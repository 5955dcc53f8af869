import assert from 'node:assert/strict'
import { test } from 'node:test'
import { cameraUseOf, changePreferences, lockedCameraDevices, normalizeCameraPreference } from './camera-preference'

const desk = { deviceId: 'desk', label: '展台' }

test('only a camera that can be told from others is fixed', () => {
  for (const deviceId of ['', ' ', 'default', 'x'.repeat(513), 7]) assert.equal(normalizeCameraPreference({ deviceId }), undefined)
  const long = normalizeCameraPreference({ deviceId: ' desk ', label: '名'.repeat(300) })
  assert.deepEqual(long, { deviceId: 'desk', label: '名'.repeat(200) })
  assert.deepEqual(lockedCameraDevices.read({ exam: desk, quiz: 'desk', toString: desk, door: desk }), { exam: desk })
  assert.deepEqual(lockedCameraDevices.read('nonsense'), {})
})

test('a save changes the uses that it names, or none when one of them is wrong', () => {
  const stored = { exam: desk, quiz: desk }
  assert.deepEqual(changePreferences(stored, { exam: null, watch: desk }), { quiz: desk, watch: desk })
  assert.deepEqual(changePreferences(stored, {}), stored)
  assert.throws(() => changePreferences(stored, [desk]), /请提供有效的摄像头设置/)
  assert.throws(() => changePreferences(stored, { exam: null, toString: desk }), /未知的摄像头用途/)
  assert.throws(() => changePreferences(stored, { exam: { deviceId: 'default' } }), /请选择有效的摄像头/)
})

test('a page tells the use, and a classroom session its mode', () => {
  assert.equal(cameraUseOf('exam-display', 'noon'), 'exam')
  assert.equal(cameraUseOf('classroom-mode', 'noon'), 'noon')
  assert.equal(cameraUseOf('classroom-mode', 'exam'), undefined)
  assert.equal(cameraUseOf('banner', undefined), undefined)
})
