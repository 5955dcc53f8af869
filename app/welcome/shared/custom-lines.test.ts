import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseLines, serializeLines } from './custom-lines'

test('a class writes one entry a line, with as much about it as it likes', () => {
  const written = '今天也要认真听讲\r\n\n  学而不厌 | 论语 | 学习, 坚持 | 忽略 \n| 没有内容\n温故知新 | | ,'
  assert.deepEqual(parseLines(written), [
    { text: '今天也要认真听讲', source: '自定义导入', tags: ['自定义'] },
    { text: '学而不厌', source: '论语', tags: ['学习', '坚持'] },
    { text: '温故知新', source: '自定义导入', tags: [] },
  ])
})

test('stored entries of any age are shown as they would be written', () => {
  const stored = [
    '旧的一条',
    { text: '学而不厌', source: '论语', tags: ['学习', '坚持'] },
    { text: '温故知新', source: '', tags: 'damaged' },
  ]
  assert.equal(serializeLines(stored), '旧的一条\n学而不厌 | 论语 | 学习,坚持\n温故知新')
})
