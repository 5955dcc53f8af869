import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaMoment } from '../../desktop/shared/china-time'
import { courseState, isBreakTime, periodNameKey, todayCourses } from './courses'
import { isDeclaredLesson, isLesson, readPeriods } from './timetable-rows'

// Monday is 2 March 2026.
const on = (day: string, time = '10:00') => chinaMoment(`2026-03-${day}`, time)
const monday = on('02')

const PERIODS = [
  { period_name: '早读', start_time: '07:40:00', end_time: '08:00:00', period_type: 'reading' },
  { period_name: '第一节', start_time: '08:10:00', end_time: '08:50:00', period_type: 'class' },
  { period_name: '第 二 节', start_time: '9:00', end_time: '09:40', period_type: 'class' },
  { periodName: '第十一节', startTime: '17:00', endTime: '17:40' },
  { period_name: '第三节', start_time: '10:00', end_time: '10:00', period_type: 'class' },
]
const COURSES = [
  { day_of_week: 1, period_name: '第11节', subject_name: '自习' },
  { day_of_week: '1', period_name: '第1节', subject_name: '语文', week_type: 'all' },
  { day_of_week: 1, period_name: '第2节', subject_name: '美术', week_type: 'single' },
  { day_of_week: 1, period_name: '第2节', subject_name: '音乐', week_type: 'double' },
  { day_of_week: 1, period_name: '第3节', subject_name: '数学' },
  { day_of_week: 5, period_name: '第1节', subject_name: '英语' },
  { dayOfWeek: 7, periodName: '第一节', subjectName: '合唱' },
]

test("today's courses follow the school's bells, whichever way a period is written", () => {
  const day = (at: number) => todayCourses(COURSES, PERIODS, at).map(({ start, end, subject }) => `${start}-${end} ${subject}`)
  assert.deepEqual(day(monday), ['08:10-08:50 语文', '09:00-09:40 美术', '17:00-17:40 自习'])
  assert.deepEqual(day(on('06')), ['08:10-08:50 英语'])
  assert.deepEqual(day(on('08', '00:01')), ['08:10-08:50 合唱'])
  assert.deepEqual(day(on('04')), [])

  // Without bells the courses' own times count, and odd and even weeks still share one place.
  const own = [
    { day_of_week: 1, period_name: '第二节', subject_name: '美术', week_type: 'single', start_time: '09:00', end_time: '09:40' },
    { day_of_week: 1, period_name: '第二节', subject_name: '音乐', week_type: 'double', start_time: '09:00', end_time: '09:40' },
    { day_of_week: 1, start_time: '08:10', end_time: '08:50' },
    { day_of_week: 1, period_name: '第三节', subject_name: '数学' },
  ]
  assert.deepEqual(
    todayCourses(own, null, monday).map(({ start, subject }) => [start, subject]),
    [
      ['08:10', '未排课'],
      ['09:00', '美术'],
    ],
  )

  const keys = { 第十节: '第10节', 第十二节: '第12节', '第 二十 节': '第20节', 二十三: '23', 第一节: '第1节', 零: '零' }
  for (const [name, key] of Object.entries(keys)) assert.equal(periodNameKey(name), key)
})

test('a lesson runs from its first minute until its last has passed', () => {
  const courses = todayCourses(COURSES, PERIODS, monday)
  const state = (time: string) => Object.values(courseState(courses, on('02', time))).map((row) => row?.subject)
  assert.deepEqual(state('08:00'), [undefined, '语文'])
  assert.deepEqual(state('08:10'), ['语文', '美术'])
  assert.deepEqual(state('08:50'), [undefined, '美术'])
  assert.deepEqual(state('17:39'), ['自习', undefined])
})

test('breaks are no lessons; whether a bell without a kind is one depends on who asks', () => {
  const bells = readPeriods([{ period_type: 'class' }, { periodType: 'Class' }, { period_type: null }, {}, { period_type: 'break' }, null])
  assert.deepEqual(bells.map(isLesson), [true, true, true, true, false])
  assert.deepEqual(bells.map(isDeclaredLesson), [true, true, false, false, false])
})

test('a break begins two minutes after a lesson and ends one minute before the next; after the last one it stays', () => {
  const bells = [
    { start_time: '08:00', end_time: '08:40' },
    { start_time: '08:50', end_time: '09:30' },
    { start_time: '09:30', end_time: '09:50', period_type: 'meal' },
  ]
  const breaks = ['07:50', '08:20', '08:41', '08:42', '08:48', '08:49', '09:31', '09:32', '20:00'].filter((time) =>
    isBreakTime(bells, Date.parse(`2026-03-02T${time}:00+08:00`)),
  )
  assert.deepEqual(breaks, ['08:42', '08:48', '09:32', '20:00'])
  assert.equal(isBreakTime(undefined, Date.now()), false)
})
