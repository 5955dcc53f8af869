import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isDeclaredLesson, isLesson } from './courses'

test('breaks are no lessons; whether a bell without a kind is one depends on who asks', () => {
  const bells = [{ period_type: 'class' }, { periodType: 'Class' }, { period_type: null }, {}, { period_type: 'break' }, null]
  assert.deepEqual(bells.map(isLesson), [true, true, true, true, false, false])
  assert.deepEqual(bells.map(isDeclaredLesson), [true, true, false, false, false, false])
})
