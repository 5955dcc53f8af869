import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createCaptureGate, createPageCaptureGate, fingerprint, similarFingerprint } from './capture-gates'

const POINTS = 3072
const level = (grey: number) => new Uint8Array(POINTS).fill(grey)
/** The stand with something on some of its points. */
const covered = (points: number, by = 20) => level(100).fill(100 + by, 0, points)
/** Light on most of it, dark where it is written on. */
const paper = covered(2000, 80)
const times = <Value>(count: number, value: Value) => Array<Value>(count).fill(value)

test('a code is photographed once it lies still, and again only after it was away', () => {
  const gate = createCaptureGate()
  const look = (...codes: string[]) => codes.map((code) => (gate.sample(level(100), code) ? 'photo' : ''))
  assert.deepEqual(look(...times(6, 'one')), ['', '', '', '', 'photo', ''])
  assert.deepEqual(look(...times(4, ''), ...times(5, 'one')), times(9, ''))
  assert.deepEqual(look(...times(5, ''), ...times(4, 'one')), [...times(8, ''), 'photo'])
  assert.deepEqual(look(...times(4, 'two')), ['', '', '', 'photo'])
  gate.sample(level(200), 'three')
  assert.deepEqual([gate.sample(new Uint8Array(5), 'three'), ...look(...times(2, 'three'))], [false, '', ''])
})

test('without a code, whatever comes to lie still on the empty stand is photographed once', () => {
  const gate = createPageCaptureGate()
  const look = (count: number, frame: Uint8Array) => times(count, frame).map((each) => gate.sample(each).state)
  assert.deepEqual(look(5, level(100)), [...times(4, 'calibrating'), 'empty'])
  assert.deepEqual(gate.sample(paper, { preview: true }), { capture: false, state: 'preview' })
  assert.deepEqual(look(6, paper), [...times(3, 'stabilizing'), 'ready', ...times(2, 'remove')])
  // The next one comes so soon that the stand was never empty.
  const next = covered(1500, 90)
  assert.deepEqual([...look(2, next), ...look(1, paper)], ['unclear', 'unclear', 'remove'])
  assert.deepEqual(look(3, level(100)), ['clearing', 'clearing', 'empty'])
  gate.hold()
  assert.deepEqual(look(2, paper), ['remove', 'remove'])
  // The disk has refused it.
  gate.again()
  assert.deepEqual(look(4, paper), [...times(3, 'stabilizing'), 'ready'])
})

test('the stand is what lies there when a collection begins, and no lamp and no pause makes a paper of it', () => {
  const gate = createPageCaptureGate()
  const look = (count: number, frame: Uint8Array, preview = false) =>
    times(count, frame).map((each) => gate.sample(each, { preview }).state)
  // Somebody has left a sheet there, and takes it away before the start.
  look(9, paper, true)
  look(5, level(100), true)
  gate.learn()
  assert.deepEqual(look(6, level(170)), times(6, 'empty'))
  assert.deepEqual(look(5, paper)[4], 'ready')
  // The camera was away meanwhile.
  gate.distrust()
  assert.deepEqual(look(5, paper), times(5, 'unclear'))
  assert.deepEqual(look(3, level(60)), ['clearing', 'clearing', 'empty'])
  assert.deepEqual(look(6, paper).slice(-2), ['ready', 'remove'])

  // It closed on the last sheet, and the next collection begins before it has looked, or after one look.
  gate.distrust()
  gate.learn()
  assert.equal(gate.knowsStand(), false)
  look(5, level(100))
  look(9, paper)
  gate.distrust()
  look(1, level(100))
  gate.learn()
  assert.deepEqual(look(5, paper).slice(-2), ['stabilizing', 'ready'])
})

test('a class that is restless around the stand keeps its papers from being photographed no longer than it must', () => {
  const gate = createPageCaptureGate({
    ...{ stableFrames: 3, clearFrames: 2, threshold: 5, motionResetThreshold: 10 },
    ...{ exposureTolerance: 4, minChange: 7, minChangedFraction: 0.025 },
  })
  const look = (...frames: Uint8Array[]) => frames.map((frame) => gate.sample(frame).state)
  look(...times(5, level(100)))
  // Brighter as a whole, and a few points that a pen covers.
  assert.deepEqual(look(level(104), covered(76), covered(77)), ['empty', 'empty', 'stabilizing'])
  const still = covered(2000, 50)
  const trembling = still.map((grey, at) => grey + (at % 2 ? 11 : -11))
  assert.deepEqual(look(still, still, still, trembling, trembling, trembling).slice(0, 4), [
    'moving',
    'stabilizing',
    'stabilizing',
    'moving',
  ])
})

test('a paper is known again in another light', () => {
  const written = Uint8Array.from({ length: POINTS }, (_, at) => (at % 7 ? 220 : 30))
  const darker = written.map((grey) => grey - 20)
  const other = written.map((grey, at) => (at < 50 ? 250 - grey : grey))
  assert.deepEqual(
    [darker, other, new Uint8Array(3)].map((each) => similarFingerprint(fingerprint(written), fingerprint(each))),
    [true, false, false],
  )
  assert.equal(similarFingerprint(new Uint8Array(), new Uint8Array()), false)
})
