import assert from 'node:assert/strict'
import { test } from 'node:test'
import { nextNoticeEnd, noticeItems, todoItems } from './notices'

const NOW = Date.parse('2026-09-02T00:20:00+08:00')
const TEN_PAST = '2026-09-02 00:10:00'
const notice = { title: '班级通知', content: '请到操场集合', created_at: TEN_PAST }

test('a notice says who sent it and when, and nothing twice', () => {
  const cases: [row: object, shown: object][] = [
    [{}, { title: '班级通知', publisher: '', source: '班级通知', time: '00:10', timeLabel: '发送时间' }],
    [
      { sender: '李文静', senderRole: 'teacher' },
      { title: '李文静', publisher: '李文静', source: '班级通知' },
    ],
    [
      { senderRole: 'teacher', title: '春游' },
      { title: '春游', source: '班级通知 · 老师' },
    ],
    [
      { targetType: 'school', sender: '王主任', sender_role: 'school_admin' },
      { title: '学校通知', source: '学校通知 · 学校管理员 王主任' },
    ],
    [{ targetType: 'school', sender: '学校管理员', sender_role: 'school_admin' }, { source: '学校通知 · 学校管理员' }],
    // The notice was written late the evening before.
    [{ created_at: '2026-09-01T15:50:00Z' }, { source: '班级通知 · 09-01', time: '09-01 23:50' }],
    [{ receivedAt: '2026-09-01T16:15:00Z' }, { time: '00:15', timeLabel: '到达时间' }],
  ]
  for (const [row, shown] of cases) {
    const [item] = noticeItems([{ ...notice, ...row }], {}, NOW)
    assert.deepEqual({ ...item, ...shown }, item, JSON.stringify(row))
  }
})

test('only texts that have reached the class and are not over are shown as notices', () => {
  const others = [
    { content: ' ' },
    { message_type: 'image' },
    { metadata: '{"messageType":"audio"}' },
    { delivery_status: 'failed' },
    { created_at: '2026-09-03 08:00' },
    { created_at: '2026-09-01 23:00' },
    { created_at: '2026-09-02' },
    { expires_at: '2026-09-02 00:15' },
  ]
  assert.deepEqual(
    noticeItems(
      others.map((other) => ({ ...notice, ...other })),
      {},
      NOW,
    ),
    [],
  )
  assert.equal(nextNoticeEnd([], [notice, { ...notice, expires_at: '2026-09-02 00:30' }, {}], {}, NOW), NOW + 600_000)
  assert.equal(nextNoticeEnd([{ end_at: '2026-09-02 00:25' }], [notice], {}, NOW), NOW + 300_000)
  assert.equal(nextNoticeEnd([{}], [{ ...notice, expires_at: '2026-09-02 00:15' }], {}, NOW), 0)
})

test('only to-dos that are neither done nor over are shown', () => {
  const rows = [
    { todo_title: '交回执', created_at: TEN_PAST },
    { title: '大扫除', status: 'completed' },
    { title: '领书', end_at: '2026-09-02 00:15' },
    { title: '放学', status: 'Inactive' },
    { status: 'active' },
    null,
  ]
  assert.deepEqual(todoItems(rows, NOW), [
    { kind: 'todo', title: '交回执', content: '', time: '00:10', timeLabel: '创建时间', source: '班级待办' },
  ])
})
