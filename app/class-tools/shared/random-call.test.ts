import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import { createRandomCall, drawableCount, type RandomCallState } from './random-call'
import { trayRandomCallRoster } from './random-call-roster'

const FIRST_ROLL = 22 * 68
const LATER_ROLL = 14 * 68

/** Draws from these names, always the last of the pool; `now` is what the page shows. */
function startCall(students: string[], schemes = [{ name: '学习小组', groups: [{ name: '晨星组', members: 2 }] }]) {
  const clock = createFakeClock()
  const now = {} as RandomCallState
  const call = createRandomCall({
    roster: { students, schemes },
    after: clock.after,
    random: () => 0.999,
    changed: (state) => void Object.assign(now, state),
  })
  call.resetRound()
  return { call, clock, now }
}

test('a round calls everybody once, also two of one name, and then waits for a new one', async () => {
  const { call, clock, now } = startCall(['王一诺', '李沐辰', '李沐辰', '张雨桐'])
  await clock.advance(FIRST_ROLL - 1)
  assert.equal(now.roll?.kind, 'student')
  await clock.advance(1)
  assert.deepEqual([now.roll, now.shown, now.remaining], [null, '张雨桐', 3])

  for (const refused of [0, 1.5, 4, Number.NaN]) call.drawMore(refused)
  assert.equal(now.roll, null)
  call.drawMore(3)
  call.drawMore(1)
  assert.equal(now.target, 4)
  await clock.advance(3 * LATER_ROLL)
  assert.deepEqual([now.roll, now.remaining, now.drawn], [null, 0, ['张雨桐', '李沐辰', '李沐辰', '王一诺']])

  call.drawMore(1)
  assert.equal(now.roll, null)
  call.resetRound()
  assert.deepEqual([now.remaining, now.drawn, now.target], [4, [], 1])
  await clock.advance(FIRST_ROLL)
  assert.equal(now.drawn.length, 1)
  assert.equal(clock.waiting(), 0)
})

test('a paused draw stands still, and when it is finished by hand the next one of its sequence begins', async () => {
  const { call, clock, now } = startCall(['王一诺', '李沐辰', '张雨桐'])
  call.finishRoll()
  call.drawMore(2)
  await clock.advance(5 * 68)
  call.togglePause()
  await clock.advance(60_000)
  assert.deepEqual([now.roll?.paused, now.drawn.length], [true, 1])
  call.togglePause()
  call.togglePause()
  call.finishRoll()
  assert.deepEqual([now.roll?.paused, now.drawn.length], [false, 2])
  await clock.advance(LATER_ROLL)
  assert.deepEqual([now.roll, now.drawn.length], [null, 3])
})

test('groups are drawn again and again and leave the round as it is', async () => {
  const { call, clock, now } = startCall(['王一诺'])
  await clock.advance(FIRST_ROLL)
  for (const _ of [1, 2]) {
    call.drawGroup(0)
    await clock.advance(LATER_ROLL)
    assert.deepEqual([now.shown, now.group?.members, now.lastMode, now.drawn], ['晨星组', 2, 'group', ['王一诺']])
  }
  call.drawGroup(1)
  assert.equal(now.roll, null)
})

test('what was typed becomes a number of names that can be drawn', () => {
  const typed: [string, number, number][] = [
    ['0', 5, 1],
    ['x', 5, 1],
    ['', 5, 1],
    ['2.6', 5, 3],
    ['99', 5, 5],
    ['3', 0, 1],
  ]
  for (const [text, remaining, count] of typed) assert.equal(drawableCount(text, remaining), count, text)
})

test('the roster has each pupil once, and the groups and schemes that hold any of them', () => {
  const roster = trayRandomCallRoster({
    auth: { className: '三年级二班' },
    students: [
      { id: 1, name: '王一诺' },
      { student_id: '2', student_name: ' 李沐辰 ' },
      { id: '1', name: '王一诺（转班）' },
      { name: '张雨桐' },
      { name: '张雨桐', seat_number: 8 },
      { id: 5, student_name: ' ', name: '陈思远' },
      { id: 6, student_name: ' ' },
      null,
    ],
    studentGroups: {
      schemes: [
        {
          groups: [
            { name: ' 晨星组 ', studentIds: ['1', 1, 2, 9] },
            { name: '已转走', studentIds: [9] },
            { name: '', studentIds: [1] },
            { name: '无名单', studentIds: '1' },
          ],
        },
        { name: '空方案', groups: [] },
      ],
    },
  })
  assert.deepEqual(roster, {
    className: '三年级二班',
    students: ['王一诺（转班）', '李沐辰', '张雨桐', '张雨桐 8号', '陈思远'],
    schemes: [{ name: '班级分组', groups: [{ name: '晨星组', members: 2 }] }],
  })
})
