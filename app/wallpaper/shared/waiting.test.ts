import assert from 'node:assert/strict'
import { test } from 'node:test'
import { waitingForAnswer } from './waiting'

const now = Date.parse('2026-09-02T08:00:00+08:00')
const waiting = (rows: { todos?: object[]; broadcasts?: object[] }) =>
  waitingForAnswer({ todos: [], broadcasts: [], classId: '302', confirmed: new Set(['9']), now, ...rows })

test('the class is reminded of the broadcasts of today that want an answer', () => {
  const notice = { id: 1, targetType: 'class', created_at: '2026-09-02 07:30', needs_confirmation: 1 }
  const asked = [
    {},
    { classId: 302, target_id: '302' },
    { message_type: 'notice' },
    { delivery_status: 'partial' },
    { needs_confirmation: undefined, metadata: '{"requiresAck":"true"}' },
    { needs_confirmation: null, feedbackRequired: true },
    { expires_at: '2026-09-02 08:01' },
  ]
  for (const row of asked) assert.deepEqual(waiting({ broadcasts: [{ ...notice, ...row }] }).class, ['1'], JSON.stringify(row))

  const others = [
    { id: 9 },
    { id: '' },
    { classId: 303 },
    { targetId: 303 },
    { targetType: 'teacher' },
    { messageType: 'notice' },
    { delivery_status: 'failed' },
    { needs_confirmation: 0, metadata: { needs_confirmation: 1 } },
    { created_at: '2026-09-01 23:59' },
    { display_until: '晚上' },
    { isConfirmed: 'true' },
    { ack_at: '2026-09-02 07:40' },
    { feedbackStatus: 'confirmed' },
  ]
  for (const row of others) assert.deepEqual(waiting({ broadcasts: [{ ...notice, ...row }] }).class, [], JSON.stringify(row))

  const ofSchool = { ...notice, targetType: 'school' }
  assert.deepEqual(waiting({ broadcasts: [ofSchool, ofSchool, { ...ofSchool, message_id: 2 }] }).school, ['1', '2'])
})

test('a to-do counts until the class has answered it', () => {
  const todo = { feedbackRequired: true }
  const todos = [
    { ...todo, id: 1 },
    { ...todo, todoId: 2, status: 'pending' },
    { ...todo, id: 1 },
    { ...todo, id: 3, status: 'completed' },
    { ...todo, id: 4, feedbackStatus: 'confirmed' },
    { ...todo, id: 5, displayUntil: '2026-09-02 07:59' },
    { id: 6 },
  ]
  assert.deepEqual(waiting({ todos }).todos, ['1', '2'])
})
