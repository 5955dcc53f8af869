import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import { chinaDateTime } from '../../desktop/shared/china-time'
import { onSchoolDay } from './school-day'

test("a class is asked at its PC's hour, but about the school's day", () => {
  const school = Date.parse('2026-03-04T07:40:00+08:00')
  const cases: [ahead: number, now: string][] = [
    [0, '2026/03/04 07:40:00'],
    [-30 * 24, '2026/03/04 07:40:00'],
    [365 * 24 - 1, '2026/03/04 06:40:00'],
    [2, '2026/03/04 09:40:00'],
    // The school tells its time in whole seconds.
    [12 - 1 / 3600, '2026/03/04 19:39:59'],
    [12 + 1 / 3600, '2026/03/04 19:40:01'],
    [-12 + 1 / 3600, '2026/03/04 19:40:01'],
  ]
  for (const [ahead, now] of cases) {
    const clock = onSchoolDay(createFakeClock(school + ahead * 3_600_000), () => school)
    assert.equal(chinaDateTime(clock.now()), now)
  }
})
