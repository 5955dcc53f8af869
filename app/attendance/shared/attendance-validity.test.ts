import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaClock, chinaDate, chinaMoment } from '../../desktop/shared/china-time'
import { dayKey, projectAttendance, rangeLabel, rangeOf, windowOf } from './attendance-validity'

const DAY = '2025-03-03'
const PERIODS = [
  { period_name: '第一节', start_time: '8:00', end_time: '8:40' },
  { period_name: '大课间', period_type: 'break', start_time: '08:40', end_time: '09:00' },
  { period_name: '第2节', startTime: '09:00:00', endTime: '09:40:00' },
  { period_name: '第三节', start_time: '10:00', end_time: '10:40' },
  { period_name: '晚自习第一节', start_time: '18:30', end_time: '19:15' },
  { period_name: '晚自习第二节', start_time: '19:25', end_time: '20:10' },
]

test('the days of a leave are found in its fields or in what was written', () => {
  assert.deepEqual([dayKey('2025-03-02T16:30:00Z'), dayKey('2025-02-30'), dayKey('开学'), dayKey(null)], [DAY, '', '', ''])
  const cases: [row: object, label: string, compact: string][] = [
    [{ remarks: '发烧，2025-03-03至2025-03-05' }, '3天 · 2025-03-03—2025-03-05', '至3/5'],
    [{ period_label: '2025-03-03 ~ 2025-03-05' }, '3天 · 2025-03-03—2025-03-05', '至3/5'],
    [{ startDate: DAY, end_date: DAY, remarks: '2025-03-03至2025-03-05' }, '1天 · 2025-03-03—2025-03-03', '全天'],
    [{ start_date: DAY, remarks: '2025-03-03到2025-03-04' }, '2天 · 2025-03-03—2025-03-04', '至3/4'],
    [{ remarks: '2025-03-05到2025-03-03' }, '', ''],
    [{ start_date: '2024-01-01', end_date: '2025-01-01' }, '', ''],
    [{ remarks: '事假' }, '', ''],
  ]
  for (const [row, label, compact] of cases) assert.deepEqual([rangeLabel(row), rangeLabel(row, true)], [label, compact])
  assert.equal(rangeOf({ start_date: '2024-01-01', end_date: '2024-12-31' })?.days, 366)
})

test('a record holds for as long as it says, in whichever of its fields', () => {
  const cases: [row: object, window: string][] = [
    [{ attendance_unit: 'hour', start_time: '09:00', duration_minutes: 120 }, '09:00 11:00'],
    [{ attendance_unit: 'minute', start_time: '23:30', end_time: '00:15' }, '23:30 00:15'],
    [{ attendance_unit: 'period', period_label: '第二节', period_count: 2 }, '09:00 10:40'],
    [{ attendance_unit: 'periods', attendance_time: '10:05:00' }, '10:00 10:40'],
    // 第一二节 names two lessons, not the twelfth.
    [{ attendance_unit: 'period', period_label: '第一二节', attendance_time: '08:10' }, '08:00 08:40'],
    [{ attendance_unit: 'period', period_label: '第四节' }, '00:00 00:00'],
    [{ attendance_unit: 'period', period_label: '晚自习第二节', period_count: 2 }, '00:00 00:00'],
    [{ attendance_unit: 'period', period_label: '晚自习 第1节' }, '18:30 19:15'],
    [{ attendance_unit: 'period', period_label: '晚自习第一节至晚自习第二节', period_count: 2 }, '18:30 20:10'],
    [{ attendance_unit: 'period', period_label: '上午第一节至第二节', period_count: 2 }, '08:00 09:40'],
    [{ attendance_unit: 'period', period_label: '第1-2节', period_count: 2 }, '08:00 09:40'],
    [{ attendance_unit: 'period', period_label: '晚一', attendance_time: '08:10' }, '18:30 19:15'],
    [{ attendance_unit: 'period', period_label: '晚自习第1节请假' }, '18:30 19:15'],
    [{ attendance_unit: 'period', period_label: '下午第一节' }, '00:00 00:00'],
    [{ attendance_unit: 'hour', attendance_time: '09:30', durationMinutes: '60' }, '09:30 10:30'],
    [{ session_type: 'full_day', start_time: '09:00', end_time: '10:00' }, '00:00 00:00'],
    [{ start_time: '早上' }, '00:00 00:00'],
  ]
  for (const [row, expected] of cases) {
    const { start, end } = windowOf(row, DAY, PERIODS) ?? { start: 0, end: 0 }
    assert.equal(`${chinaClock(start)} ${chinaClock(end)}`, expected, JSON.stringify(row))
    assert.equal(chinaDate(start), DAY)
  }
  assert.equal(windowOf({ start_time: '09:00' }, undefined), null)
})

test('a leave finds its lesson however the school’s bells are named', () => {
  const lesson = (period_name: string, hour: number) => ({ period_name, start_time: `${hour}:00`, end_time: `${hour}:40` })
  const day = ['一', '二', '三', '四', '五', '六', '七', '八', '九', '十'].map((number, index) => lesson(`第${number}节`, 7 + index))
  const short = [...day, lesson('晚一', 18), lesson('晚二', 19)]
  const counted = [...day, lesson('第十一节', 18), lesson('第十二节', 19)]
  const cases: [label: string, periods: object[], hour: string][] = [
    ['晚自习第一节', short, '18'],
    ['晚自习第二节', counted, '19'],
    ['下午第一节', short, '12'],
    ['周一第二节', short, '08'],
    ['第一二节', counted, '00'],
  ]
  for (const [period_label, periods, hour] of cases) {
    const { start = 0 } = windowOf({ attendance_unit: 'period', period_label }, DAY, periods) ?? {}
    assert.equal(chinaClock(start).slice(0, 2), hour, period_label)
  }
})

test('whoever is away now is shown, until the next one comes or goes', () => {
  const at = (clock: string, day = DAY) => chinaMoment(day, clock)
  const hour = { name: '甲', attendance_unit: 'hour', start_time: '09:00', duration_minutes: 120 }
  const goesOn = { name: '乙', attendance_date: '2025-03-02', start_date: '2025-03-02', end_date: '2025-03-04' }
  const absence = { name: '丙', remarks: '2025-03-03至2025-03-05' }
  const snapshot = { date: DAY, leaves: [hour, goesOn, { attendance_date: '2025-03-02' }, null], absences: [absence] }
  const names = (now: number) => {
    const { leaves, absences, nextChangeAt } = projectAttendance(snapshot, { now })
    return [leaves.map(({ name }) => name), absences.map(({ name }) => name), nextChangeAt]
  }
  assert.deepEqual(names(at('08:00')), [['乙'], ['丙'], at('09:00')])
  assert.deepEqual(names(at('10:00')), [['甲', '乙'], ['丙'], at('11:00')])
  assert.deepEqual(names(at('11:00')), [['乙'], ['丙'], at('00:00', '2025-03-04')])
  // The snapshot of yesterday.
  assert.deepEqual(names(at('10:00', '2025-03-04')), [['乙'], [], at('00:00', '2025-03-05')])
  const [, second] = projectAttendance(snapshot, { now: at('10:00') }).leaves
  assert.deepEqual([second?.durationLabel, second?.expiresAt], ['至3/4', at('00:00', '2025-03-05')])
  assert.deepEqual(projectAttendance(undefined), { leaves: [], absences: [], nextChangeAt: 0 })
})
