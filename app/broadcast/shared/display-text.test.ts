import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizeGatewayMessage } from './broadcast-message'
import { closingText, fileSizeText, fileTypeIcon, mediaAddress, plainTextOf, sentText } from './display-text'

test('countdowns and file sizes read as people say them', () => {
  assert.deepEqual(
    [300_000, 244_001, 60_000, 59_999, 900, 0].map((left) => closingText(left)),
    ['5分钟后关闭', '4分5秒后关闭', '1分钟后关闭', '1分钟后关闭', '1秒后关闭', '0秒后关闭'],
  )
  assert.equal(closingText(24_000, 2), '24秒后切换')
  assert.deepEqual([0, 1023, 1024, 1024 ** 2 - 1, 1024 ** 2, 3 * 1024 ** 4].map(fileSizeText), [
    '未知大小',
    '1023 B',
    '1.00 KB',
    '1024.00 KB',
    '1.00 MB',
    '3072.00 GB',
  ])
})

test('a message of a kind that nobody knows still says something', () => {
  const read = (record: object) => plainTextOf(normalizeGatewayMessage({ messageType: 'unheard-of', ...record }, { classId: 3, now: 0 }))
  assert.equal(read({ content: '明天停课', metadata: { textDescription: ' 停课通知 ' } }), '停课通知')
  assert.equal(read({ content: '明天停课', metadata: { textDescription: ' ' } }), '明天停课')
  assert.equal(read({}), '收到新消息')
})

test('the first fitting word of a file type chooses its sign', () => {
  const types = [
    'image/png',
    'application/PDF',
    'application/vnd.ms-excel',
    'application/vnd.openxmlformats.presentation',
    'application/zip',
    '',
  ]
  assert.deepEqual(types.map(fileTypeIcon), ['🖼️', '📕', '📊', '📑', '🗜️', '📄'])
})

test('pages load from the web and from this PC, and from nowhere else', () => {
  for (const address of ['http://school/a.png', 'HTTPS://school/a', 'file:///C:/a.png']) assert.equal(mediaAddress(address), address)
  const onOtherPcs = [
    'file://pc/a.png',
    'file:////pc/a.png',
    'file:///\t/pc/a.png',
    'file:///b/..//pc/a.png',
    'file:///\\pc/a.png',
    '//pc/a',
  ]
  for (const address of ['javascript:alert(1)', 'data:text/html,x', ...onOtherPcs, '/a.png', '']) {
    assert.equal(mediaAddress(address), '', address)
  }
})

test('a message says when it was sent, in the school’s time', () => {
  const now = Date.parse('2026-12-30T17:00:00Z')
  const times = { '2026-12-30T16:20:00Z': '今天 00:20', '2026-12-30 14:20:00': '12月30日 14:20', soon: '' }
  for (const [sent, text] of Object.entries(times)) assert.equal(sentText(sent, now), text)
})
