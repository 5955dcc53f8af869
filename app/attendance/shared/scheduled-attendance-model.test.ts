import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaMoment } from '../../desktop/shared/china-time'
import * as scope from './attendance-entry-scope'
import { marksOf, metAnother } from './attendance-sheet'
import * as model from './scheduled-attendance-model'

const LESSONS = [
  { period_name: '第二节', start_time: '08:50:00', end_time: '09:30:00' },
  { period_name: '课间', period_type: 'break', start_time: '08:40', end_time: '08:50' },
  { period_name: '第一节', period_type: 'class', start_time: '08:00:00', end_time: '08:40:00' },
  { period_name: '早读', start_time: '08:00', end_time: '08:40' },
  { start_time: '18:00', end_time: '18:45' },
  { period_name: '写错了', start_time: '10:40', end_time: '10:00' },
]

test('a plan is due for five minutes on its days, by the clock in China', () => {
  const plan = { enabled: true, time: '07:40' }
  const config = { plans: { morning: plan, afternoon: { ...plan, days: [7] }, evening: plan } }
  const due = (date: string, time: string) => model.due(config, chinaMoment(date, time)).map(({ key }) => key)
  const monday = '2025-03-03'
  assert.deepEqual(due(monday, '07:40:00'), [`${monday}:morning`, `${monday}:evening`])
  assert.deepEqual(due(monday, '07:44:59').length, 2)
  assert.deepEqual([due(monday, '07:39:59'), due(monday, '07:45:00'), due('2025-03-08', '07:40:00')], [[], [], []])
  assert.deepEqual(due('2025-03-09', '07:40:00'), ['2025-03-09:afternoon'])
  assert.equal(model.due(config, chinaMoment(monday, '07:41'))[0]?.startAt, chinaMoment(monday, '07:40'))
})

test('whatever is stored becomes a whole configuration, or says why it cannot', () => {
  const usual = model.normalizeConfig()
  assert.deepEqual(usual, {
    schoolStage: 'secondary',
    plans: {
      morning: { enabled: false, time: '07:40', days: [1, 2, 3, 4, 5] },
      afternoon: { enabled: false, time: '14:00', days: [1, 2, 3, 4, 5] },
      evening: { enabled: false, time: '19:00', days: [1, 2, 3, 4, 5] },
    },
    timeoutMinutes: 3,
    defaultOnTimeout: true,
    displayMode: 'numbers',
  })
  assert.deepEqual(model.normalizeConfig(usual), usual)
  const edited = model.normalizeConfig({
    schoolStage: 'primary',
    plans: { evening: { enabled: 'true', days: ['3', 1, 1, 9, 2.5, 7] } },
    timeoutMinutes: '5',
    defaultOnTimeout: 0,
  })
  assert.deepEqual([edited.plans.morning.time, edited.plans.evening.enabled, edited.plans.evening.days], ['08:15', false, [1, 3, 7]])
  assert.deepEqual([edited.timeoutMinutes, edited.defaultOnTimeout], [5, true])

  for (const time of ['7:40', '24:00', '07:40:00', '']) {
    assert.throws(() => model.normalizeConfig({ plans: { morning: { time } } }), { message: '考勤时间无效' })
  }
  assert.throws(() => model.normalizeConfig({ plans: { morning: { enabled: true, days: [] } } }), /至少选择一个执行星期/)
})

test('the roster is who the school can register, by seat number, wherever the rows are wrapped', () => {
  const roster = model.students(
    { data: { items: [{ id: 10 }, { id: 9 }, { id: 4, seat_number: 'A10' }, { id: 3, name: '甲', seat_number: ' A2 ' }] } },
    { data: [], list: [{ student_id: '4', row_number: 2, col_number: '3' }] },
  )
  assert.deepEqual(
    roster.map(({ id, name, number }) => [id, name, number]),
    [
      ['3', '甲', 'A2'],
      ['4', '学生', 'A10'],
      ['9', '学生', ''],
      ['10', '学生', ''],
    ],
  )
  assert.deepEqual([roster[1]?.row, roster[1]?.col, roster[0]?.row], [2, 3, 0])

  const numbered = model.students([
    { id: 0 },
    { id: '012' },
    { id: 'abc' },
    { id: 1, seat_number: '10' },
    { id: 1, seat_number: '3' },
    { id: 2, seat_number: '007' },
    { id: 3, seat_number: 7 },
    { id: 4, seat_number: '00' },
  ])
  assert.deepEqual(
    numbered.map(({ id, number }) => [id, number]),
    [
      ['2', '7'],
      ['3', '7'],
      ['1', '10'],
      ['4', ''],
    ],
  )
})

test('the records say how everybody begins, and away all day counts most', () => {
  const roster = model.students([{ id: 1 }, { id: 2 }, { id: 3 }, { id: 4 }])
  const statuses = model.initialStatuses(roster, {
    records: [
      { student_id: 1, session_type: 'morning', status: 'late' },
      { studentId: '1', session_type: 'full_day', status: 'absent' },
      { student_id: 2, session_type: 'full_day', status: 'present' },
      { student_id: 2, session_type: 'morning', status: 'late' },
      { student_id: 3, session_type: 'morning', status: 'sick_leave' },
    ],
  })
  assert.deepEqual(statuses, { 1: 'absent', 2: 'present', 3: 'leave', 4: 'present' })
  const counts = model.summary(roster, statuses)
  assert.deepEqual(counts, { total: 4, present: 2, late: 0, leave: 1, absent: 1 })
  assert.equal(model.attendedCount({ late: 2 }), 2)

  const everybody = Array.from({ length: 20_000 }, (_, index) => ({ id: index + 1, student_id: index + 1, status: 'late' }))
  const start = process.cpuUsage()
  assert.equal(model.initialStatuses(model.students(everybody, everybody), everybody)[20_000], 'late')
  assert.ok(process.cpuUsage(start).user < 2e6, 'a whole school in the place of a class does not keep the client busy')
})

test('marks that meet the confirmation of somebody else are not taken for done', () => {
  const roster = model.students([{ id: 1, name: '丁诺' }, { id: 2, name: '苏睿' }, { id: 3 }])
  const exceptions = [{ studentId: '1', status: 'absent' as const }]
  const marks = marksOf({ roster, recorded: { 2: 'late' } }, exceptions)
  assert.deepEqual(marks, { words: '丁诺缺勤', summary: { total: 3, present: 1, late: 1, leave: 0, absent: 1 } })

  const commit = { source: 'manual_exceptions', exceptions, marks } as const
  const own = { alreadyConfirmed: true, source: 'manual_exceptions', summary: { present: 1, late: 1, absent: 1 } }
  const met = (answer: object, change = {}) => metAnother({ ...commit, ...change }, { ...own, ...answer })
  assert.deepEqual([met({}), met({ source: 'timeout_default' }), met({ summary: { present: 3 } })], [false, true, true])
  assert.deepEqual([met({ alreadyConfirmed: false, source: 'x' }), met({ source: 'x' }, { exceptions: [] })], [false, false])
  assert.equal(met({}, { marks: undefined }), true)
})

test('a leave takes lessons, hours or days that there are', () => {
  const two = model.periodLeave(LESSONS, 0, 2)
  assert.equal(model.leaveText(two), '2节课 · 第一节至第二节 · 08:00—09:30')
  assert.equal(two.durationMinutes, 90)
  assert.equal(model.leaveText(model.hourLeave('08:00', 2)), '2小时 · 08:00—10:00')
  assert.equal(model.leaveText(model.dayLeave('2024-02-28', 3)), '3天 · 2024-02-28—2024-03-01')
  const minutes = { unit: 'minute', startTime: '08:00:00', endTime: '08:45', durationMinutes: '45', other: 1 }
  assert.deepEqual(model.normalizeLeave(minutes), { unit: 'minute', startTime: '08:00', endTime: '08:45', durationMinutes: 45 })

  const refused: [() => unknown, RegExp][] = [
    [() => model.periodLeave(LESSONS, 2, 2), /剩余课时不足/],
    [() => model.periodLeave(LESSONS, -1, 1), /剩余课时不足/],
    [() => model.hourLeave('21:00', 3), /结束时间跨天/],
    [() => model.hourLeave('08:00', 0), /有效的小时数量/],
    [() => model.dayLeave('2025-03-03', 367), /1至366/],
    [() => model.normalizeLeave(undefined), /请选择请假时长/],
    [() => model.normalizeLeave({ ...minutes, unit: 'hour' }), /整数小时/],
    [() => model.normalizeLeave({ ...minutes, durationMinutes: 90 }), /与起止时间不一致/],
    [() => model.normalizeLeave({ ...minutes, endTime: '08:00' }), /须晚于开始时间/],
    [() => model.normalizeLeave({ ...minutes, unit: 'period', periodCount: 1, periodLabel: ' ' }), /学校实际课时/],
    [() => model.normalizeLeave({ unit: 'day', startDate: '2025-02-30', endDate: '2025-03-02', durationMinutes: 1440 }), /日期或天数/],
    [() => model.normalizeLeave({ unit: 'day', startDate: '2025-03-03', endDate: '2025-03-05', durationMinutes: 1440 }), /日期或天数/],
  ]
  for (const [run, message] of refused) assert.throws(run, message)
})

test('a record is for a session, for the whole day, or for one lesson of the class', () => {
  const lessons = scope.periods({ data: LESSONS })
  assert.deepEqual(
    lessons.map(({ label }) => label),
    ['第一节', '第二节', '课时'],
  )
  assert.deepEqual(scope.record('afternoon'), { session_type: 'afternoon' })
  assert.deepEqual(scope.record('full_day').duration_minutes, 1440)
  assert.deepEqual(scope.record('period', lessons, '08:50-09:30'), {
    session_type: 'morning',
    attendance_unit: 'period',
    duration_minutes: 40,
    period_count: 1,
    period_label: '第二节',
    start_time: '08:50',
    end_time: '09:30',
  })
  assert.equal(scope.record('period', lessons, '18:00-18:45').session_type, 'evening')
  assert.throws(() => scope.record('period', lessons, '09:00-09:40'), /请选择课表中的节次/)
})
