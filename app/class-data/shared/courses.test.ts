import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isBreakTime } from './courses'
import { isDeclaredLesson, isLesson, readPeriods } from './timetable-rows'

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
