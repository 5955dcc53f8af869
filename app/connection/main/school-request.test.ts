import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeConnection, type FakeAnswer } from '../../../test/fake-connection'
import type { AuthData } from '../shared/auth'
import type { SchoolFailure } from '../shared/school-answer'
import { HttpError } from './http'
import type { SchoolRequest } from './school-request'

const AUTH: AuthData = { classId: 7, deviceUid: 'pc-1', token: 'phrase', sessionToken: 'session', classToken: 'class' }

test('the school is asked as the class that is logged in, and its answer comes with its own words', async (context) => {
  const body = { success: true, message: '已登记', data: { id: 3 } }
  const answer = () => ({ body, headers: { date: 'Tue, 01 Sep 2026 00:00:00 GMT' } })
  const { request, requests } = createFakeConnection(context, { auth: AUTH, answer })
  const told = await request({ method: 'POST', path: '/points', query: { page: 2, status: undefined, name: '王 一' }, body: { points: 1 } })
  assert.deepEqual(told, { success: true, message: '已登记', data: { id: 3 }, body, answeredAt: Date.parse('2026-09-01T00:00:00Z') })
  assert.equal(requests[0]?.url, 'http://school.test:80/api/v2/points?page=2&name=%E7%8E%8B+%E4%B8%80')
  const { Authorization, 'X-Desktop-Class-Id': classId } = requests[0]?.headers ?? {}
  assert.deepEqual([requests[0]?.body, Authorization, classId], [{ points: 1 }, 'Bearer session', '7'])

  await request({ path: '/points', credentials: ['jwt', 'classToken'] })
  await request({ path: '/points', credentials: [] })
  assert.deepEqual(
    requests.slice(1).map(({ headers }) => headers?.Authorization),
    ['Bearer class', undefined],
  )
})

test('a failure says whether the school may have kept what it was told', async (context) => {
  context.mock.method(console, 'warn', () => {})
  const post = { method: 'POST' } as const
  const cases: [answer: FakeAnswer, asked: Partial<SchoolRequest>, cause: SchoolFailure | 'none', message?: RegExp][] = [
    [{ body: { success: false, message: '王一诺已登记', data: [1] } }, post, 'refused', /^王一诺已登记$/],
    [{ status: 500, body: { message: '服务器开小差了' } }, post, 'refused', /开小差/],
    [{ status: 404, body: '<html>' }, { ...post, failed: '登记失败' }, 'refused', /^登记失败$/],
    [{ body: { data: [] } }, { explicit: true }, 'refused'],
    [{ body: { data: [] } }, {}, 'none'],
    [{ status: 204, body: '' }, post, 'none'],
    [{ body: '' }, {}, 'unconfirmed', /没有回应/],
    [{ body: '<html>请先登录校园网</html>' }, post, 'unconfirmed', /先核对记录/],
    [{ status: 502, body: '<html>' }, post, 'unconfirmed'],
    [new HttpError('no reply within 15000 ms', 'ETIMEDOUT'), post, 'unconfirmed'],
    [new HttpError('socket hang up', 'ECONNRESET'), post, 'unconfirmed'],
    [new HttpError('connect ECONNREFUSED', 'ECONNREFUSED'), post, 'unreachable', /检查网络/],
    [new HttpError('certificate has expired', 'CERT_HAS_EXPIRED'), post, 'unreachable', /核对电脑日期/],
  ]
  for (const [answer, asked, cause, message = /./] of cases) {
    const { request } = createFakeConnection(context, { auth: AUTH, answer: () => answer })
    const told = await request({ path: '/points', ...asked })
    assert.equal(told.success ? 'none' : told.cause, cause, JSON.stringify(answer))
    if (!told.success) assert.match(told.message, message)
  }
})

test('a school that has too much to do says when to ask again', async (context) => {
  const date = 'Tue, 01 Sep 2026 00:00:00 GMT'
  for (const [said, ms] of [
    ['20', 20_000],
    ['Tue, 01 Sep 2026 00:01:00 GMT', 60_000],
    ['soon', undefined],
  ] as const) {
    const answer = () => ({ status: 429, body: {}, headers: { date, 'retry-after': said } })
    const told = await createFakeConnection(context, { auth: AUTH, answer }).request({ path: '/points' })
    assert.equal(!told.success && told.retryAfterMs, ms)
  }
})

test('a record is kept for the class that is logged in, and for no other', async (context) => {
  const { register, requests } = createFakeConnection(context, { auth: { ...AUTH, schoolId: 12 } })
  assert.equal((await register('/points', { class_id: '7', student_id: 3 })).success, true)
  assert.deepEqual(requests[0]?.body, { school_id: 12, class_id: 7, student_id: 3 })
  for (const class_id of ['8', '']) {
    const told = await register('/points', { class_id, student_id: 3 })
    assert.equal(told.success ? 'none' : told.cause, 'left')
  }
  assert.equal(requests.length, 1)
})

test('nobody hears an answer that was meant for another login', async (context) => {
  const school = createFakeConnection(context, {
    auth: AUTH,
    answer() {
      school.savedLogin.writeAuthData({ ...AUTH, classId: 8 })
      return { body: { success: true, data: '七班的' } }
    },
  })
  const told = await school.request({ path: '/points' })
  assert.deepEqual([told.success, told.data], [false, undefined])

  school.savedLogin.deleteAuthData()
  const asked = await school.request({ path: '/points' })
  assert.deepEqual([asked.message, school.requests.length], ['请先登录班级', 1])
})
