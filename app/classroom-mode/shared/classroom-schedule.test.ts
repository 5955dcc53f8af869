import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaMoment } from '../../desktop/shared/china-time'
import type { ClassroomMode } from '../../desktop/shared/classroom-modes'
import { findCoursePeriod } from './classroom-course-period'
import { normalizePlan, occurrence, plansOverlap, readPlans, usualPlan } from './classroom-schedule'

const plan = (mode: ClassroomMode, changes: object = {}) => ({ ...usualPlan(mode), enabled: true, ...changes })

test('a plan is taken as it can run, or refused in words for people', () => {
  const accepted = (given: object) => {
    const read = normalizePlan('reading', given)
    assert.ok(read.success, JSON.stringify(read))
    return read.plan
  }
  assert.deepEqual(accepted({}), usualPlan('reading'))
  assert.deepEqual(accepted({ days: ['1', 1, 8, 2.5] }).days, [1])
  assert.deepEqual(accepted({ scheduleType: 'monthly', monthDay: 0, days: [] }), {
    ...usualPlan('reading'),
    scheduleType: 'monthly',
    days: [1, 2, 3, 4, 5, 6, 7],
  })

  for (const [given, message] of [
    [{ start: '7:30' }, '早读：请输入有效的开始和结束时间'],
    [{ start: '24:00' }, '早读：请输入有效的开始和结束时间'],
    [{ start: '08:05' }, '早读：结束时间必须晚于开始时间'],
    [{ days: [] }, '早读：请选择至少一个星期'],
    [{ days: [], scheduleType: 'daily' }, '定时类型无效'],
    [{ scheduleType: 'once', date: '2026-02-30' }, '执行日期无效'],
    [{ monthDay: '5' }, '每月日期无效'],
    [{ runMode: 'loud' }, '运行方式无效'],
  ] as const)
    assert.deepEqual(normalizePlan('reading', given), { success: false, message })
})

test('one stored plan that breaks the rules leaves the others alone', () => {
  const study = plan('study')
  assert.deepEqual(readPlans({ reading: plan('reading', { start: '7:35' }), study }), {
    reading: usualPlan('reading'),
    noon: usualPlan('noon'),
    study,
  })
  assert.deepEqual(readPlans([study]).study, study)
})

test('morning and noon reading must not meet on any day', () => {
  const once = (date: string) => ({ scheduleType: 'once', date })
  const monthly = (monthDay: number) => ({ scheduleType: 'monthly', monthDay })
  // 2026-03-07 is a Saturday.
  for (const [reading, noon, meets] of [
    [{}, { start: '08:05', end: '08:30' }, false],
    [{}, { start: '08:00', end: '08:30' }, true],
    [{}, { start: '08:00', end: '08:30', enabled: false }, false],
    [{ days: [1, 2] }, { start: '08:00', end: '08:30', days: [3] }, false],
    [{}, { start: '08:00', end: '08:30', ...monthly(3) }, true],
    [monthly(3), { start: '08:00', end: '08:30', ...monthly(4) }, false],
    [once('2026-03-07'), { start: '08:00', end: '08:30' }, false],
    [{}, { start: '08:00', end: '08:30', ...once('2026-03-06') }, true],
    [monthly(6), { start: '08:00', end: '08:30', ...once('2026-03-06') }, true],
    [once('2026-03-06'), { start: '08:00', end: '08:30', ...once('2026-03-07') }, false],
  ] as const)
    assert.equal(plansOverlap({ reading: plan('reading', reading), noon: plan('noon', noon) }), meets, JSON.stringify([reading, noon]))
})

test('a plan runs on days and at times of China, wherever the PC stands', () => {
  const at = Date.parse('2026-03-01T16:30:00Z') // 00:30 on Monday, 2 March
  assert.deepEqual(occurrence(plan('reading'), at), {
    key: 'reading:2026-03-02',
    mode: 'reading',
    runMode: 'window',
    startAt: chinaMoment('2026-03-02', '07:35'),
    endAt: chinaMoment('2026-03-02', '08:05'),
    start: '07:35',
    end: '08:05',
    camera: false,
  })
  assert.equal(occurrence(plan('reading'), at, { start: '07:20', end: '07:50' })?.startAt, chinaMoment('2026-03-02', '07:20'))
  assert.equal(occurrence(plan('reading', { enabled: false }), at), undefined)
  assert.equal(occurrence(plan('reading', { scheduleType: 'monthly', monthDay: 31 }), at), undefined)
})

test('the timetable tells when the class reads', () => {
  const schoolRows = [
    { periodName: '早读', startTime: '7:00', endTime: '07:20:00' },
    { period_name: ' 晨读 ', start_time: '06:40', end_time: '07:00' },
    { periodName: '早读二', startTime: '?', endTime: '07:50' },
  ]
  const monday = chinaMoment('2026-03-02')
  const find = (courseRows: object[], mode: ClassroomMode = 'reading') => findCoursePeriod(mode, { courseRows, schoolRows }, monday)
  assert.deepEqual(find([]), { start: '06:40', end: '07:00' })
  assert.deepEqual(find([{ day_of_week: '1', period_name: '早读' }]), { start: '07:00', end: '07:20' })
  assert.equal(find([{ dayOfWeek: 2, periodName: '早读' }]), undefined)
  assert.equal(find([], 'study'), undefined)
})
