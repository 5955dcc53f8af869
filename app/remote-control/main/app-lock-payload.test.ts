import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isHopeless, normalizePersistedAppLockPayload } from './app-lock-payload'
import { digestCode, normalizeAppLockCode, opens } from './unlock-code'

test('a code is its digits, and only its digest is kept', () => {
  assert.equal(normalizeAppLockCode('12-34 56 78'), '123456')
  const digest = digestCode('123456')
  assert.deepEqual([opens('123456', digest), opens('123457', digest), opens('', digestCode(''))], [true, false, false])
  assert.notEqual(digest.unlockCodeHash, digestCode('123456').unlockCodeHash)
})

test('a lock comes back only if somebody can open it', () => {
  const read = (record: unknown) => normalizePersistedAppLockPayload(record, 5)
  for (const none of [null, {}, { active: true }, { active: 'true', unlockCode: '123456' }, { active: true, unlockCode: 'abc' }]) {
    assert.equal(read(none), null)
  }
  // As earlier versions kept it.
  const old = read({ active: true, unlock_code: '12 34 56', class_id: 7, timestamp: 'soon' })
  assert.ok(old && opens('123456', old))
  assert.doesNotMatch(JSON.stringify(old), /123456/)
  assert.deepEqual([old.classId, old.lockedAt, old.timestamp], ['7', 5, 5])
})

test('only a lock from before the holidays ends soon after the school has begun to refuse its class', () => {
  const [minute, day] = [60_000, 86_400_000]
  const now = 20_000 * day
  const cases: [what: string, lockedAt: number, refusedMs: number, ends: boolean][] = [
    ['a school that refuses everybody for twenty minutes', now - day, 20 * minute, false],
    ['a pass phrase that was changed today', now - day, 60 * minute, true],
    ['a start after the summer', now - 60 * day, 5 * minute, true],
    ['a first refusal after the summer', now - 60 * day, minute, false],
    ['a PC that has forgotten the date', now + 6000 * day, 5 * minute, true],
  ]
  for (const [what, lockedAt, refusedMs, ends] of cases) assert.equal(isHopeless({ lockedAt }, refusedMs, now), ends, what)
})
