import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { createFakeConnection, type FakeAnswer } from '../../../test/fake-connection'
import { createAttendanceHistory } from './attendance-history'

const DATE = '2026-09-01'
const QUERY = { classId: '7', date: DATE, status: '', page: 1 }
const row = { id: 3, class_id: 7, attendance_date: '2026-08-31T16:00:00Z', status: 'leave' }

function openHistory(context: TestContext, answer: () => FakeAnswer | Promise<FakeAnswer>) {
  const { request, requests, readAuthData, clock } = createFakeConnection(context, {
    auth: { classId: 7, sessionToken: 'session' },
    answer,
  })
  const history = createAttendanceHistory({ connection: { request, classId: () => readAuthData()?.classId ?? null }, clock })
  return { history, requests, clock }
}

test('a page is asked for once, until somebody wants it anew or something changes', async (context) => {
  const { history, requests } = openHistory(context, () => ({
    body: { success: true, data: { items: [row] }, pagination: { total: 120 } },
  }))
  const [first, second] = await Promise.all([history.read(QUERY), history.read(QUERY)])
  assert.deepEqual(first, second)
  assert.match(requests[0]?.url ?? '', /records\?classId=7&startDate=2026-09-01&endDate=2026-09-01&page=1&pageSize=50$/)
  assert.ok(first.success)
  assert.deepEqual([first.total, first.records[0]?.name, first.records[0]?.id, first.fromCache], [120, '未命名学生', '3', false])

  const again = await history.read(QUERY)
  assert.deepEqual([again.success && again.fromCache, requests.length], [true, 1])
  await history.read({ ...QUERY, force: true })
  await history.read({ ...QUERY, status: 'late' })
  assert.equal(requests.length, 3)
  assert.match(requests[2]?.url ?? '', /&status=late$/)

  const overtaken = history.read({ ...QUERY, page: 2 })
  history.invalidate()
  assert.deepEqual(await overtaken, { success: false, message: '考勤记录已有更新，请点击刷新' })
  await history.read(QUERY)
  assert.equal(requests.length, 5)
})

test('no record of another class or day is shown, and a failure says what to do', async (context) => {
  let answer: FakeAnswer = {}
  const { history, requests } = openHistory(context, () => answer)
  const refusals: [query: object, message: RegExp][] = [
    [{ classId: '8' }, /班级已切换/],
    [{ date: '2026-02-30' }, /有效日期/],
    [{ status: 'gone' }, /状态无效/],
    [{ page: 0 }, /页码无效/],
  ]
  for (const [change, message] of refusals) {
    const refused = await history.read({ ...QUERY, ...change })
    assert.match(refused.message ?? '', message)
  }
  assert.equal(requests.length, 0)

  const answers: [body: object, message: RegExp][] = [
    [{ data: [row, { ...row, attendance_date: '2026-08-31' }] }, /记录班级或日期不匹配/],
    [{ data: [{ ...row, class_id: 8 }] }, /记录班级或日期不匹配/],
    [{ data: { count: 0 } }, /返回格式异常/],
    [{ success: false, message: '服务器维护中' }, /^服务器维护中$/],
  ]
  for (const [body, message] of answers) {
    answer = { body }
    const refused = await history.read(QUERY)
    assert.match(refused.message ?? '', message)
  }
  answer = { body: { data: [row], summary: { totalRecords: -1 } } }
  const read = await history.read(QUERY)
  assert.equal(read.success && read.total, 1)
})

test('a whole day is read to its last page, as the school has it now', async (context) => {
  const rows = Array.from({ length: 120 }, (_, id) => ({ ...row, id }))
  const pages = [rows.slice(0, 50), rows.slice(49, 99), rows.slice(99)]
  const { history, requests } = openHistory(context, () => ({ body: { success: true, data: pages[requests.length - 1] } }))
  const day = await history.readDay('7', DATE)
  assert.deepEqual([day.success && day.records.length, requests.length], [120, 3])
})

test('a list that is out of order is waited for ten minutes, and a school that cannot be reached for as long as it takes', async (context) => {
  context.mock.method(console, 'warn', () => {})
  let answer: FakeAnswer = Object.assign(new Error('no network'), { code: 'ECONNREFUSED' })
  const { history, clock } = openHistory(context, () => answer)
  /** Asks once a minute for so many minutes. Returns in how many of them it made sense to wait. */
  async function ask(minutes: number) {
    let waited = 0
    for (let asked = 0; asked < minutes; asked++) {
      const day = await history.readDay('7', DATE)
      if (!day.success && day.isAway) waited += 1
      await clock.advance(60_000)
    }
    return waited
  }
  assert.equal(await ask(30), 30)
  answer = { status: 500, body: { success: false, message: '维护中' } }
  assert.equal(await ask(30), 10)
  await clock.advance(3_600_000)
  assert.equal(await ask(5), 5)
  answer = { status: 404, body: { success: false } }
  assert.equal(await ask(1), 0)
})
