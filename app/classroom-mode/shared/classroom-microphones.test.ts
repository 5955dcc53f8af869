import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { SoundSignal } from './classroom-evaluation'
import { chooseInput, judgeInput, type MicrophonePreference } from './classroom-microphones'
import { VideoObservation } from './classroom-video-observation'

const input = (deviceId: string, label = deviceId, groupId = '') => ({ kind: 'audioinput', deviceId, label, groupId })
const saved = (deviceId: string, label = '', groupId = ''): MicrophonePreference => ({ deviceId, label, groupId, source: 'manual' })

test('the saved microphone is found again, also when the system has given it another id', () => {
  const devices = [input('default'), input('communications'), input('a'), input('a'), input('b'), { ...input('c'), kind: 'videoinput' }]
  assert.deepEqual(
    chooseInput(devices, undefined).inputs.map(({ deviceId }) => deviceId),
    ['a', 'b'],
  )
  const found = (preference?: MicrophonePreference, among = devices) => {
    const { id, reason } = chooseInput(among, preference)
    return [id, reason]
  }
  assert.deepEqual(found(), ['', 'system'])
  assert.deepEqual(found(saved('default')), ['', 'system'])
  assert.deepEqual(found(saved('b')), ['b', 'saved'])
  assert.deepEqual(found(saved('old', 'a')), ['a', 'saved'])
  assert.deepEqual(found(saved('old')), ['', 'missing'])
  const twins = [input('1', 'USB', 'left'), input('2', 'USB', 'right')]
  assert.deepEqual(found(saved('old', 'USB', 'right'), twins), ['2', 'saved'])
  assert.deepEqual(found(saved('old', 'USB', 'gone'), twins), ['', 'missing'])
})

test('an input is usable if it hears somebody, not if there is only silence or a hum', () => {
  const frames = (levels: number[], broken = 0): SoundSignal[] =>
    Array.from({ length: 12 }, (_, index) => ({
      dbfs: levels[index % levels.length] as number,
      dc: 0,
      clipped: index < broken ? 0.5 : 0,
      valid: true,
    }))
  assert.equal(judgeInput(frames([-50, -53])).usable, true)
  assert.equal(judgeInput(frames([-40, -40.5])).usable, false)
  assert.equal(judgeInput(frames([-80, -70])).usable, false)
  assert.equal(judgeInput(frames([-50, -53], 3)).usable, false)
})

test('somebody who stands beside an empty seat counts as having left it, and only once', () => {
  const observation = new VideoObservation()
  const frame = (status: 'present' | 'absent', beside = false, mode = 'calibrated') => ({
    personCount: 40,
    detections: [],
    imageSize: { width: 1280, height: 720 },
    seatMapping: {
      enabled: true,
      absenceReliable: true,
      mode,
      outliers: beside ? [[125, 100] as const] : [],
      matched: 0,
      secondaryAttempted: 0,
      secondaryRecovered: 0,
      unassignedDetections: 0,
    },
    results: [
      {
        studentId: '1',
        studentName: '',
        seatLabel: 'A1',
        seatNumber: '',
        status,
        confidence: 1,
        metadata: { detectionCenter: [100, 100] as const },
      },
    ],
  })
  const see = (seconds: number, ...said: Parameters<typeof frame>) => {
    const { empty, away, eventCount } = observation.update(frame(...said), seconds * 1000) ?? {}
    return [empty, away, eventCount]
  }
  for (const second of [0, 10, 20]) see(second, 'present')
  assert.deepEqual([see(30, 'absent'), see(40, 'absent'), see(50, 'absent', true)], Array(3).fill([0, 0, 0]))
  assert.deepEqual(see(60, 'absent', true), [1, 1, 1])
  assert.deepEqual(see(70, 'absent', true), [1, 1, 1])
  assert.deepEqual(see(80, 'absent', true, 'automatic_rows'), [null, null, 1])
  assert.equal(observation.update({ ...frame('present'), personCount: undefined }, 90_000), undefined)
})
