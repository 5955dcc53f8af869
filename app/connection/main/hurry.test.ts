import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import { createHurry } from './hurry'

test('a class that touches the screen all day connects at once, and is no storm at the school', async () => {
  const clock = createFakeClock()
  let isResting = true
  const attempts: number[] = []
  const connectSooner = createHurry({
    clock,
    isResting: () => isResting,
    connect() {
      attempts.push(clock.now() / 1000)
      // The attempt fails after two seconds.
      isResting = false
      clock.after(2000, () => (isResting = true))
    },
  })
  for (let tenths = 0; tenths < 400; tenths++) {
    connectSooner()
    connectSooner()
    await clock.advance(100)
  }
  assert.deepEqual(attempts, [0, 15, 30])

  // A connection that comes by itself meanwhile is left alone.
  connectSooner()
  isResting = false
  await clock.advance(60_000)
  assert.equal(attempts.length, 3)
})
