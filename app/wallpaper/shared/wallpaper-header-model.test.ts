import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaMoment } from '../../desktop/shared/china-time'
import { createPresenter, notices } from './wallpaper-header-model'

const titles = (data: object, clock = '10:00') =>
  notices(data, chinaMoment('2026-09-02', clock)).map(({ title, detail }) => `${title}${detail && ` ${detail}`}`)

test('the strip says what waits for the class, and otherwise what the class is doing', () => {
  const headerCourses = [
    { start: '08:00', end: '08:40' },
    { start: '08:50', end: '09:30' },
    { start: 'noon', end: '13:00' },
  ]
  const day: [clock: string, title?: string][] = [
    ['07:40'],
    ['07:56', '准备好上课'],
    ['08:39', '上课中'],
    ['08:41', '课间休息'],
    ['08:50', '上课中'],
    ['09:30'],
  ]
  for (const [clock, title] of day) assert.deepEqual(titles({ headerCourses }, clock), title ? [title] : [], clock)

  const reading = { classId: '7', running: true, mode: 'reading', endAt: chinaMoment('2026-09-02', '08:10') }
  assert.deepEqual(titles({ headerCourses, headerActivity: reading }, '08:05'), ['早读进行中'])
  assert.deepEqual(titles({ headerCourses, headerActivity: reading }, '08:10'), ['上课中'])
  assert.deepEqual(
    titles({
      headerCourses,
      headerNotifications: { counts: { todos: 120, class: 1, school: 'x' }, update: { version: '2.3.0-beta.1', downloaded: true } },
    }),
    ['班级待办 99+项待确认', '班级通知 1条待反馈', '新版本已就绪 2.3.0-beta.1 · 请查看版本更新'],
  )
  assert.deepEqual(titles({ headerNotifications: { update: { version: 'v2.3.0' } } }), [])
})

test('each reason calls for attention once, with a rest between two, and a ringing teacher goes first', () => {
  const presenter = createPresenter()
  const waiting = (todos: string, call = false) =>
    notices(
      {
        headerNotifications: {
          counts: { todos: 2, school: 1 },
          keys: { todos, school: 's' },
          incomingCall: call ? { id: '1', expiresAt: 1e15 } : null,
        },
      },
      0,
    )
  const at = (second: number, ...reasons: Parameters<typeof waiting>) =>
    presenter.select(waiting(...reasons), second * 1000, 'class 7')?.title
  assert.equal(at(0, 'a'), '班级待办')
  assert.equal(at(9, 'a'), '班级待办')
  assert.equal(at(10, 'a'), undefined)
  assert.equal(at(20, 'a'), '学校通知')
  assert.equal(at(22, 'a', true), '老师来电')
  assert.equal(at(60, 'a'), undefined)
  assert.equal(at(80, 'a'), undefined, 'what a call has cut short does not come back')
  assert.equal(at(81, 'b'), '班级待办', 'another to-do does')
  assert.equal(presenter.select(waiting('b'), 82_000, 'class 8')?.title, '班级待办', 'another class hears everything')
})
