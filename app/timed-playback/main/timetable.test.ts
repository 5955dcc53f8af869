import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import { createTimetable } from './timetable'

test('a teacher need not wait for a school that is slow where this PC knows the timetable', async () => {
  const clock = createFakeClock()
  for (const [isKnown, isAwaited, expected] of [
    [true, true, true],
    [true, false, undefined],
    [false, true, undefined],
  ]) {
    const data = isKnown ? { data: [{ id: 1 }] } : null
    const fetchTimetable = createTimetable({
      clock,
      classData: { ensure: () => new Promise(() => {}), read: () => ({ data, stale: true }) },
    })
    let isThere: boolean | undefined
    void fetchTimetable({ isAwaited }).then((timetable) => (isThere = timetable.success && timetable.isStale))
    await clock.advance(1000)
    assert.equal(isThere, expected)
  }
})
