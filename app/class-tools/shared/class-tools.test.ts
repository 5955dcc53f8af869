import assert from 'node:assert/strict'
import { test } from 'node:test'
import { cadreRecords, weeklyDutyRows } from './class-posts'
import { buildWeeklyRows } from './timetable'

const periods = [
  { period_name: '第二节', start_time: '08:55:00', end_time: '09:35:00', period_type: 'class', sort_order: 3 },
  { period_name: '大课间', start_time: '08:45:00', end_time: '08:55:00', period_type: 'break', sort_order: 2 },
  { period_name: '第1节', start_time: '08:00:00', end_time: '08:45:00', period_type: 'class', sort_order: '1' },
  { period_name: '晚自习', start_time: '19:00', end_time: '20:00', sort_order: 0 },
]

const course = (day: unknown, period: string, subject: string, more = {}) => ({
  day_of_week: day,
  period_name: period,
  subject_name: subject,
  ...more,
})

test('a week has its lessons in the order of the bells, each course in its place with the weeks it is held in', () => {
  const weeks = [
    { week_type: 'all', effective_weeks: 'all' },
    { week_type: 'SINGLE' },
    { weekType: 'double' },
    { week_type: 'custom' },
    { week_type: 'custom', week_rule: '1-8周' },
    { effective_weeks: '第3周起' },
  ]
  const rows = buildWeeklyRows(
    [...weeks.map((week) => course('1', '第 一 节', '书法', week)), course(7, '第2节', '游泳'), course(8, '第2节', '无此日'), null],
    periods,
  )
  assert.deepEqual(
    rows.map(({ periodName }) => periodName),
    ['第1节', '第二节', '晚自习'],
  )
  assert.equal(rows[0]?.days[0]?.subjectName, '书法 / 书法（单周） / 书法（双周） / 书法（自定义周） / 书法（1-8周） / 书法（第3周起）')
  assert.equal(rows[1]?.days[6]?.subjectName, '游泳')
  assert.equal(rows.flatMap(({ days }) => days).filter(({ subjectName }) => subjectName).length, 2)
  assert.deepEqual(buildWeeklyRows('none', undefined), [])

  // Where the school has entered no bells, its courses still say which lessons there are.
  const names = ['晚自习', '第十节', '第2节', '早读', '第二节'].map((name) => course(1, name, '语文'))
  assert.deepEqual(
    buildWeeklyRows(names, []).map(({ periodName, startTime }) => periodName + startTime),
    ['早读', '第二节', '第十节', '晚自习'],
  )
})

test('duty and posts are read in every spelling, and what is missing is named', () => {
  const duty = [
    { id: 12, weekday: '2', studentName: ' 王一诺 ', area: '拖地' },
    { id: 9, day_of_week: 2, student_name: ' ', name: '李沐辰', duty_area_name: '扫地' },
    { id: 1 },
  ]
  const read = [
    { id: 1, weekday: 0, student: '未指定学生', area: '未设置区域' },
    { id: 9, weekday: 2, student: '李沐辰', area: '扫地' },
    { id: 12, weekday: 2, student: '王一诺', area: '拖地' },
  ]
  assert.deepEqual(weeklyDutyRows({ data: duty }), read)
  assert.deepEqual(weeklyDutyRows({ schedules: duty }), read)
  assert.deepEqual(weeklyDutyRows({ data: { schedules: duty } }), [])

  const cadres = [{ role_name: '', roleName: '班长', cadre_name: '丁诺', description: '主持班会' }, {}]
  const known = [
    { role: '班长', student: '丁诺', scope: '主持班会' },
    { role: '班干部', student: '未命名', scope: '已设置岗位，等待更多说明。' },
  ]
  assert.deepEqual(cadreRecords({ data: { cadres } }), known)
  assert.deepEqual(cadreRecords({ data: cadres }), known)
  assert.deepEqual(cadreRecords({ data: { list: cadres } }), [])
})
