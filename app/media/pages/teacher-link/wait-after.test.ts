import assert from 'node:assert/strict'
import { test } from 'node:test'
import { waitAfter } from './wait-after'

test('the media server is asked again after longer and longer waits, for as long as there is a picture', () => {
  let failures = 0
  const waits = Array.from({ length: 8 }, () => {
    const next = waitAfter(failures + 1)
    failures = next.failures
    return next.wait / 1000
  })
  assert.deepEqual(waits, [5, 15, 30, 60, 120, 120, 15, 30])
})
