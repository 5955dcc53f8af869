import assert from 'node:assert/strict'
import { test } from 'node:test'
import { resolveVideoQuality } from './camera-quality'

test('a quality is a preset, which may be changed within limits', () => {
  const cases: [unknown, string, number, number][] = [
    ['smooth', 'smooth', 1280, 15],
    [undefined, 'high', 1920, 15],
    ['toString', 'high', 1920, 15],
    [{ key: 'smooth', width: 5000 }, 'smooth', 3840, 15],
    [{ quality: 'smooth', width: -1, frameRate: '17.6' }, 'smooth', 1280, 18],
    [{ name: '4k', frameRate: 1 }, 'high', 1920, 5],
  ]
  for (const [asked, key, width, frameRate] of cases) {
    const quality = resolveVideoQuality(asked)
    assert.deepEqual([quality.key, quality.width, quality.frameRate], [key, width, frameRate], JSON.stringify(asked))
  }
})
