import assert from 'node:assert/strict'
import { test } from 'node:test'
import { addCustomTypes, pointsDeducted, readCustomTypes } from './violation-types'

test("a class's own types are short, new and no built-in ones, whatever is stored", () => {
  for (const stored of [null, 'nonsense', '{"a":1}', '[null, {}, " "]']) assert.deepEqual(readCustomTypes(stored), [])
  assert.deepEqual(readCustomTypes(JSON.stringify([' 带违禁品 ', '其他', 7, '带违禁品', '字'.repeat(25)])), [
    '带违禁品',
    '7',
    '字'.repeat(20),
  ])
  assert.deepEqual(addCustomTypes(['带零食'], ['其他', '带零食', '说脏话']), ['带零食', '说脏话'])
})

test('points are whole, and never given by a violation', () => {
  assert.deepEqual(['', '3.7', '-2', 'x', '12'].map(pointsDeducted), [0, 3, 0, 0, 12])
})
