import assert from 'node:assert/strict'
import { test } from 'node:test'
import { passMilliseconds } from './banner/marquee'
import { type ScrollState, scrollFromTop, scrollOn, scrollsByItself, speedOf } from './self-scrolling'

test('a long text goes down and up again, and rests where it turns', () => {
  assert.deepEqual([12, 13].map(scrollsByItself), [false, true])

  let state: ScrollState = scrollFromTop(0)
  const turns: [at: number, offset: number][] = []
  for (let now = 0; now <= 12_000; now += 20) {
    const next = scrollOn(state, { now, elapsed: 20, speed: 0.045, longest: 90 })
    if (next.direction !== state.direction) turns.push([now, next.offset])
    state = next
  }
  // 90 pixels take 2 s; 1.6 s of rest above, 2.2 s below.
  assert.deepEqual(turns, [
    [3580, 90],
    [7760, 0],
    [11340, 90],
  ])
})

test('a long text moves at a pace for reading, however small its letters are', () => {
  // Ten lines of thirty characters, at two sizes of letters.
  assert.deepEqual(
    [2000, 600].map((height) => speedOf(height, 300)),
    [0.045, 0.02],
  )
})

test('a banner passes at a pace for reading, within 15 to 60 seconds unless it is very long', () => {
  assert.deepEqual([5, 20, 500, 3000].map(passMilliseconds), [15_000, 30_000, 60_000, 300_000])
})
