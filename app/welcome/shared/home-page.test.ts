import assert from 'node:assert/strict'
import { test } from 'node:test'
import { calledAmong } from '../../class-data/shared/pupils'
import { chinaMoment } from '../../desktop/shared/china-time'
import { readHistoryRow } from '../../inbox/shared/inbox-message'
import { normalize } from '../../widgets/shared/countdown-settings-model'
import { recentBroadcasts } from './broadcast-feed'
import { countdownLines, dateLine, getLunarDate } from './clock-lines'
import { ageNote, inTurn, namesOfDay, namesThatFit } from './home-lines'
import { lessonDay } from './lessons'
import { lessonHint, normalizeTodoItems } from './todos'

const BELLS = [
  ['第一节', '08:00:00', '08:45:00'],
  ['第二节', '08:55:00', '09:40:00'],
  ['第十二节', '10:00', '10:45'],
].map(([period_name, start_time, end_time], sort_order) => ({ period_type: 'class', period_name, start_time, end_time, sort_order }))
const COURSES = [
  { day_of_week: 1, period_name: '第1节', subject_name: '数学' },
  { day_of_week: 1, period_name: '第12节', subject_name: '体育' },
]
const MONDAY = '2026-08-31'
const SUNDAY = '2026-08-30'

test('today’s lessons say which one runs until the bell rings, and which comes next', () => {
  const states = (clock: string) =>
    lessonDay({ courses: COURSES, periods: BELLS }, chinaMoment(MONDAY, clock)).lessons.map(({ state }) => state)
  assert.deepEqual(states('07:00'), ['next', 'later', 'later'])
  assert.deepEqual(states('08:44'), ['current', 'later', 'next'])
  assert.deepEqual(states('08:45'), ['past', 'later', 'next'])
  const [, free, last] = lessonDay({ courses: COURSES, periods: BELLS }, chinaMoment(MONDAY, '11:00')).lessons
  assert.deepEqual([free?.subject, last], ['未排课', { period: '第十二节', start: '10:00', end: '10:45', subject: '体育', state: 'past' }])
})

test('the hint tells of lessons that are taught, and of none on a Sunday', () => {
  const hint = (date: string, clock: string) =>
    lessonHint(lessonDay({ courses: COURSES, periods: BELLS }, chinaMoment(date, clock)), true).note
  assert.equal(hint(MONDAY, '08:10'), '当前：数学，请保持课堂纪律。')
  assert.equal(hint(MONDAY, '09:00'), '下一节：体育，请提前做好准备。')
  assert.equal(hint(SUNDAY, '08:10'), '今天后续暂无课程安排。')
  assert.deepEqual(lessonDay({ courses: COURSES, periods: BELLS }, chinaMoment(SUNDAY, '08:10')).lessons, [])
  for (const damaged of [undefined, 'damaged', [null, 7]])
    assert.deepEqual(lessonDay({ courses: damaged, periods: damaged }, 0).lessons, [])
  assert.equal(lessonHint({ lessons: [] }, false).note, '课程数据同步中，请稍候。')
})

test('the class reads what is still to do, however much somebody wrote', () => {
  const noon = chinaMoment(MONDAY, '12:00')
  const rows = [
    { title: ' 交回执 ', content: '' },
    { title: '交作业', status: 'completed' },
    { title: '领书', display_until: `${MONDAY} 11:59` },
    { todo_title: '', name: '', note: '放学前' },
    ['扫地', '课后'],
    null,
    { title: '读书', content: '字'.repeat(10_000) },
  ]
  const todos = normalizeTodoItems(rows, noon)
  assert.deepEqual(todos.slice(0, 3), [
    { title: '交回执', note: '' },
    { title: '待办事项', note: '放学前' },
    { title: '扫地', note: '课后' },
  ])
  assert.ok(Number(todos[3]?.note.length) < 1000)
  assert.deepEqual(normalizeTodoItems({ items: 'damaged' }, noon), [])
})

test('a broadcast is summed up in one line, whatever its sender wrote', () => {
  const feed = (row: object) => recentBroadcasts([readHistoryRow(row)].flatMap((message) => message ?? []))[0]
  const cases: [row: object, expected: string][] = [
    [{ content: ' 下午\n大扫除 ' }, '下午 大扫除'],
    [{ content: '字'.repeat(72) }, '字'.repeat(72)],
    [{ content: '字'.repeat(80) }, `${'字'.repeat(69)}...`],
    [{ type: 'image', content: 'HTTPS://school.test/a.png' }, '收到一条新的图片广播'],
    [{ content: '{"title":"春游","text":"周五"}' }, '春游'],
    [{ content: '{"content":"https://a.test","fileName":"名单.xlsx"}' }, '名单.xlsx'],
    [{ content: '[未完' }, '[未完'],
    [{ content: { text: 'damaged' } }, '收到一条新的文字广播'],
  ]
  for (const [row, expected] of cases) assert.equal(feed(row)?.summary, expected)

  assert.equal(feed({ created_at: '2026-08-31T06:05:00Z', content: '好' })?.time, '08-31 14:05')
  assert.equal(feed({ created_at: '刚才', content: '好' })?.time, '刚才')
  assert.equal(feed({ content: '好' })?.time, '时间未知')
})

test('the names of another day are not shown as today’s', () => {
  const called = calledAmong(['3', '8'].map((id) => ({ id, name: '丁诺', number: id })))
  const day = { at: chinaMoment(MONDAY, '00:01'), called }
  const items = [{ student_name: '王一诺', role_name: '组长' }, { name: '丁诺', student_id: 8 }, {}]
  assert.deepEqual(namesOfDay({ data: { date: MONDAY, items } }, 'items', day), ['王一诺 · 组长', '丁诺 8号', '未命名'])
  assert.deepEqual(namesOfDay({ data: { date: MONDAY, items: 'damaged' } }, 'items', day), [])
  assert.equal(namesOfDay({ data: { date: SUNDAY, items } }, 'items', day), undefined)
  assert.equal(namesOfDay({ data: null }, 'items', day), undefined)
})

test('as many names are shown as there is room for', () => {
  const named = (name: string, count: number) => namesThatFit(Array.from({ length: count }, () => name))
  assert.equal(named('王一诺', 12).length, 12)
  assert.deepEqual(named('王一诺', 60).slice(-2), ['王一诺', '等 60 人'])
  assert.deepEqual(named('阿卜杜热合曼买买提江', 60), [...Array(3).fill('阿卜杜热合曼买买提江'), '等 60 人'])
  assert.equal(named('长'.repeat(10_000), 1).length, 1)
})

test('things that take turns come round', () => {
  const turns = (items: number[], step?: number) => Array.from({ length: 4 }, (_, turn) => inTurn(items, turn, { step }).join(''))
  assert.deepEqual(turns([1, 2, 3]), ['12', '23', '31', '12'])
  assert.deepEqual(turns([1, 2, 3, 4, 5], 2), ['12', '34', '51', '23'])
  assert.deepEqual(turns([1]), ['11', '11', '11', '11'])
  assert.deepEqual(turns([]), ['', '', '', ''])
})

test('the date is told in both calendars', () => {
  assert.equal(dateLine(chinaMoment('2025-06-20', '00:30')), '2025年6月20日星期五')
  const lunar = ['2023-03-22', '2024-02-10', '2026-12-30'].map((date) => getLunarDate(chinaMoment(date)))
  assert.deepEqual(lunar, ['农历闰2月1', '农历1月1', '农历11月22'])
})

test('the exam countdown ends at zero, and asks for a date where it has none', () => {
  const exam = { ...normalize({ type: 'custom', customDate: '2026-01-01', customLabel: '期末考试' }), progressStartedAt: 0 }
  const at = (date: string, clock: string) => countdownLines(exam, chinaMoment(date, clock))
  assert.deepEqual(at('2025-12-30', '07:30'), { label: '期末考试', days: '2', note: '还剩 1 小时 30 分钟' })
  assert.deepEqual(at('2026-01-02', '08:00'), { label: '期末考试', days: '0', note: '还剩 0 小时 0 分钟' })
  assert.equal(countdownLines({ ...exam, customDate: '' }, 0).note, '请先设置倒计时事项、日期和时间')
  assert.equal(countdownLines({ ...exam, enabled: false }, 0).note, '未启用倒计时')
})

test('while the school is out of reach, the page says from when its content is', () => {
  const now = chinaMoment(MONDAY, '10:00')
  const known = [{ cachedAt: chinaMoment(SUNDAY, '16:30') }, { cachedAt: null }]
  assert.equal(ageNote({ state: 'connected' }, known, now), '')
  assert.equal(ageNote({ state: 'disconnected', lastInboundAt: null }, known, now), '连不上学校，先看8月30日 16:30 的内容')
  assert.equal(ageNote({ state: 'disconnected', lastInboundAt: now }, known, now), '连不上学校，先看今天 10:00 的内容')
  assert.equal(ageNote({ state: 'disconnected' }, [], now), '')
})
