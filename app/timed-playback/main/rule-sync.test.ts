import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { createFakeConnection, type FakeAnswer } from '../../../test/fake-connection'
import { failure } from '../../desktop/shared/outcome'
import type { Fields } from '../../desktop/shared/read'
import { createRuleSync } from './rule-sync'
import type { FetchTimetable } from './timetable'

/** A class that is online, and its school, which gives these answers one after the other. */
function openSync(
  context: TestContext,
  answers: (FakeAnswer | Promise<FakeAnswer>)[],
  fetchTimetable: FetchTimetable = async () => failure('课表暂未同步'),
) {
  for (const name of ['info', 'warn'] as const) context.mock.method(console, name, () => {})
  const school = createFakeConnection(context, { auth: { classId: 7, sessionToken: 'secret' }, answer: () => answers.shift() ?? {} })
  const frames = new Map<string, (frame: Fields) => unknown>()
  const seen = { asked: () => school.requests.length, kept: 0 }
  const sync = createRuleSync({
    clock: school.clock,
    connection: { ...school, onFrame: (kind, handler) => void frames.set(kind, handler as never) },
    scheduler: { start: async () => {}, hasRules: () => true, replaceSnapshot: async () => void seen.kept++ },
    fetchTimetable,
    cacheMedia() {},
  })
  context.after(sync.stop)
  const accept = () => frames.get('identity:accepted')?.({})
  accept()
  return {
    accept,
    /** Says that the class's data has changed. */
    tellNews: () => frames.get('class.data.updated')?.({}),
    seen,
    pass: async (minutes: number) => {
      for (let minute = 0; minute < minutes; minute++) await school.clock.advance(60_000)
    },
  }
}

const rules = (data: object = { scheduledBroadcasts: [{ id: 1 }] }): FakeAnswer => ({
  body: { success: true, data: { version: '2', ...data } },
})

test('a school that could not answer is asked again, one that refuses is not, and a class keeps its rules either way', async (context) => {
  const broken = rules({ dailySafety: [], scheduledBroadcasts: 'error' })
  const cases: [why: string, answers: FakeAnswer[], expected: { asked: number; kept: number }][] = [
    ['a cut line', [new Error('socket hang up'), { status: 502 }, rules()], { asked: 3, kept: 1 }],
    ['a busy school', [{ status: 429 }, rules()], { asked: 2, kept: 1 }],
    ['a firewall', [{ status: 403, body: '<html>Forbidden</html>' }, rules()], { asked: 2, kept: 1 }],
    ['half an answer', [broken, rules()], { asked: 2, kept: 1 }],
    ['an older school', [{ status: 404 }, rules()], { asked: 1, kept: 0 }],
  ]
  for (const [why, answers, expected] of cases) {
    const { seen, pass } = openSync(context, answers)
    await pass(60)
    assert.deepEqual({ asked: seen.asked(), kept: seen.kept }, expected, why)
  }
})

test('new rules come also where the line is cut every minute', async (context) => {
  const { accept, seen, pass } = openSync(context, [rules()])
  for (let minute = 0; minute < 6; minute++) {
    await pass(1)
    accept()
  }
  assert.equal(seen.kept, 1)
})

test('a rule that changes while a slow school answers is asked for once that has answered', async (context) => {
  let answer = (_: FakeAnswer) => {}
  const slow = new Promise<FakeAnswer>((resolve) => (answer = resolve))
  const { tellNews, seen, pass } = openSync(context, [slow, rules()])
  await pass(6)
  tellNews()
  await pass(1)
  assert.equal(seen.asked(), 1)
  answer(rules())
  await pass(1)
  assert.deepEqual([seen.asked(), seen.kept], [2, 2])
})

test('what is said before each lesson is read again once the school knows the timetable', async (context) => {
  const answer = rules({ voiceReminders: [{ id: 1, reminderType: 'course' }] })
  const states = [true, true, false]
  const { seen, pass } = openSync(context, [answer, answer, answer], async () => {
    return { success: true, courseRows: [], schoolRows: [], isStale: states.shift() }
  })
  await pass(60)
  assert.deepEqual([seen.asked(), seen.kept], [3, 3])
})
