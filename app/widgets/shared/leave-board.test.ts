import assert from 'node:assert/strict'
import { test } from 'node:test'
import { calledAmong } from '../../class-data/shared/pupils'
import { chinaMoment } from '../../desktop/shared/china-time'
import { awayDuration, awayPupils } from './leave-board'

test('the leave board names everybody once who is away today', () => {
  const called = calledAmong([
    { id: '7', name: '陈思远', number: '3' },
    { id: '8', name: '陈思远', number: '12' },
  ])
  const noon = chinaMoment('2026-03-04', '12:00')
  const leaves = [{ student_id: 7, student_name: '陈思远', period_count: 2 }, { student_id: 7, name: '陈思远' }, { remarks: '?' }, null]
  const absences = [
    { id: '7', student_name: '陈思远' },
    { student_id: 8, student_name: '陈思远' },
    { student_name: ' 赵子涵 ', unit: 'day' },
    { student_id: 0, id: 9 },
  ]
  assert.deepEqual(awayPupils({ date: '2026-03-04', leaves, absences }, noon, called), [
    { name: '陈思远 3号', duration: '2节' },
    { name: '陈思远 12号', duration: '' },
    { name: '赵子涵', duration: '1天' },
    { name: '未命名', duration: '' },
  ])
  assert.equal(awayPupils({ leaves }, noon, called).length, 1)
  for (const nothing of [{ date: '2026-03-03', leaves }, { leaves: 'none' }, null]) assert.deepEqual(awayPupils(nothing, noon, called), [])
})

test('how long somebody is away is said in the most telling words', () => {
  const rows: [record: object, said: string][] = [
    [{ period_label: ' 第一节 ', period_count: 3 }, '第一节'],
    [{ periodCount: '3', duration_minutes: 60 }, '3节'],
    [{ period_count: -1, duration_minutes: 90 }, '90分钟'],
    [{ duration_minutes: 120 }, '2小时'],
    [{ durationMinutes: 2880 }, '2天'],
    [{ unit: 'Hours' }, '1小时'],
    [{ unit: '周', count: 2 }, '2周'],
    [{ session_type: 'morning' }, '半天'],
    [{ session_type: 'night' }, ''],
  ]
  for (const [record, said] of rows) assert.equal(awayDuration(record), said, JSON.stringify(record))
})
