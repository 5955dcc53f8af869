import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeConnection, type FakeAnswer } from '../../../test/fake-connection'
import type { Fields } from '../../desktop/shared/read'
import { createRuleSync } from './rule-sync'

test('a school that could not answer is asked again, one that refuses is not, and a class keeps its rules either way', async (context) => {
  for (const name of ['info', 'warn'] as const) context.mock.method(console, name, () => {})
  const rules = { body: { success: true, data: { scheduledBroadcasts: [{ id: 1 }], version: '2' } } }
  const broken = { body: { success: true, data: { dailySafety: [], scheduledBroadcasts: 'error' } } }
  const cases: [why: string, answers: FakeAnswer[], expected: { asked: number; kept: number }][] = [
    ['a cut line', [new Error('socket hang up'), { status: 502 }, rules], { asked: 3, kept: 1 }],
    ['an older school', [{ status: 404 }, rules], { asked: 1, kept: 0 }],
    ['no list', [broken, rules], { asked: 1, kept: 0 }],
  ]
  for (const [why, answers, expected] of cases) {
    const school = createFakeConnection(context, { auth: { classId: 7, sessionToken: 'secret' }, answer: () => answers.shift() ?? {} })
    const frames = new Map<string, (frame: Fields) => unknown>()
    let kept = 0
    const sync = createRuleSync({
      clock: school.clock,
      connection: { ...school, onFrame: (kind, handler) => void frames.set(kind, handler as never) },
      scheduler: { start: async () => {}, hasRules: () => true, replaceSnapshot: async () => void kept++ },
      fetchTimetable: async () => ({ success: false, message: '课表暂未同步' }),
      cacheMedia() {},
    })
    frames.get('identity:accepted')?.({})
    for (let minute = 0; minute < 60; minute++) await school.clock.advance(60_000)
    assert.deepEqual({ asked: school.requests.length, kept }, expected, why)
    sync.stop()
  }
})
