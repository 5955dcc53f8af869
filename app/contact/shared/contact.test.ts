import assert from 'node:assert/strict'
import { test } from 'node:test'
import { encodePcm16Wav } from './pcm-wav-encoder'
import { buildPhraseLabel, normalizePhrases } from './phrases'

const samplesOf = (file: Uint8Array) => {
  const view = new DataView(file.buffer)
  return Array.from({ length: view.getUint32(40, true) / 2 }, (_, index) => view.getInt16(44 + index * 2, true))
}

test('a voice becomes a WAV file that players understand', () => {
  const file = encodePcm16Wav([new Float32Array([0, 1, -1]), new Float32Array([2, -2, 0.5])], 16_000)
  const header = Buffer.from('524946463000000057415645666d74201000000001000100803e0000007d000002001000646174610c000000', 'hex')
  assert.deepEqual(Buffer.from(file.subarray(0, 44)), header)
  assert.deepEqual(samplesOf(file), [0, 32767, -32768, 32767, -32768, 16384])
})

test('a voice keeps its speed, however fast the microphone counts', () => {
  const thirds = new Float32Array([0.1, 0.2, 0.3, -0.5, -0.5, -0.5])
  assert.deepEqual(samplesOf(encodePcm16Wav([thirds], 48_000)), [6553, -16384])
  assert.deepEqual(samplesOf(encodePcm16Wav([new Float32Array([0, 0.5])], 8000)), [0, 8192, 16384, 16384])
  assert.deepEqual(samplesOf(encodePcm16Wav([], 48_000)), [])
  assert.throws(() => encodePcm16Wav([thirds], Number.NaN))
})

test('phrases are kept once, in their short form, and no more than twenty', () => {
  assert.deepEqual(normalizePhrases([' 老师，  请来 ', '老师， 请来', '', null, '长'.repeat(41)]), ['老师， 请来', '长'.repeat(40)])
  assert.equal(normalizePhrases([...Array(30).keys()]).length, 20)
  assert.deepEqual(normalizePhrases('老师'), [])
})

test('a card shows a phrase in short', () => {
  assert.deepEqual(['老师，您现在在哪里？', '？！', `老师，${'长'.repeat(13)}`].map(buildPhraseLabel), [
    '老师您现在在哪里',
    '？！',
    `老师${'长'.repeat(10)}...`,
  ])
})
