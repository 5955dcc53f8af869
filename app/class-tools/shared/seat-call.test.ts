import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import { createSeatCall } from './seat-call'

const seats = (count: number) => Array.from({ length: count }, (_, index) => `${index + 1}-1`)

function open() {
  const clock = createFakeClock()
  const rolled: string[] = []
  const called: string[] = []
  let seed = 1
  const random = () => {
    seed = (seed * 16807) % 2147483647
    return seed / 2147483647
  }
  const call = createSeatCall({
    after: (ms, run) => void clock.after(ms, run),
    random,
    roll: (seat) => rolled.push(seat),
    call: (seat) => called.push(seat),
  })
  return { ...call, clock, rolled: () => rolled.splice(0), called }
}

test('everybody is called once before anybody is called again, also when seats change meanwhile', async () => {
  const { start, clock, called } = open()
  for (let count = 0; count < 10; count++) {
    assert.equal(start(seats(10)), true)
    await clock.advance(5000)
  }
  assert.deepEqual([...called].sort(), seats(10).sort())

  // A new pass, in which one seat gets empty and another one is taken: that one is called in the next pass.
  const [gone, ...stay] = seats(10)
  for (let count = 0; count < 10; count++) {
    start(count < 1 ? seats(10) : [...stay, 'new'])
    await clock.advance(5000)
  }
  const pass = called.slice(10, called[10] === gone ? 20 : 19)
  assert.equal(new Set(pass).size, pass.length)
})

test('the mark runs over the whole class and ends on whom it calls; one call at a time', async () => {
  const { start, clock, rolled, called, isRunning } = open()
  assert.equal(start([]), false)
  for (const [count, ticks] of [
    [30, 31],
    [10, 27],
  ] as const) {
    start(seats(count))
    assert.equal(start(seats(count)), false)
    await clock.advance(ticks * 68)
    assert.equal(isRunning(), true)
    await clock.advance(240)
    const marked = rolled()
    assert.deepEqual([marked.length, new Set(marked).size, marked.at(-1), isRunning()], [ticks, count, called.at(-1), false])
  }
})
