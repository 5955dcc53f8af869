import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import { createFakeHttp, type FakeAnswer } from '../../../test/fake-connection'
import { createSchoolClock } from './school-clock'

const NOON = Date.parse('2026-09-01T04:00:00Z')
const HOUR = 3_600_000

test("the school's time holds once the school has told it, however this PC's clock is wrong or set", async () => {
  for (const wrongBy of [-6 * 60_000, 8 * HOUR, -365 * 24 * HOUR]) {
    const clock = createFakeClock(NOON + wrongBy)
    let answer: FakeAnswer = {}
    let takesMs = 0
    const { http } = createFakeHttp(async () => {
      await clock.advance(takesMs)
      return answer
    })
    const { schoolTime, learnFrom } = createSchoolClock({ clock })
    const ask = learnFrom(http, (url) => url.startsWith('http://school.test/'))
    const date = (at: number) => ({ date: new Date(at).toUTCString() })

    // None of these answers says what time it is at the school.
    answer = { headers: date(0) }
    await ask({ url: 'http://elsewhere.test/' })
    answer = { headers: date(0), body: '<html>' }
    await ask({ url: 'http://school.test/' })
    answer = { headers: date(0), status: 502 }
    await ask({ url: 'http://school.test/' })
    answer = { headers: { date: 'now' } }
    await ask({ url: 'http://school.test/' })
    assert.equal(schoolTime(), clock.now())

    answer = { headers: date(NOON) }
    await ask({ url: 'http://school.test/' })
    assert.equal(schoolTime(), NOON)
    clock.set(3 * HOUR)
    await clock.advance(HOUR)
    assert.equal(schoolTime(), NOON + HOUR)
    // The PC slept while this answer was on its way.
    takesMs = HOUR
    await ask({ url: 'http://school.test/' })
    assert.equal(schoolTime(), NOON + 2 * HOUR)
  }
})
