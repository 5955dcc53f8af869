import assert from 'node:assert/strict'
import { test } from 'node:test'
import { jsonPieces, parseInTurns } from './json-in-turns'

const rows = [{ id: 1, days: [1, 2], note: '他说："\\"}]' }, { id: 2, more: { deep: [{ id: 3 }, []] } }, {}, { text: '\\' }]
const values = [
  rows,
  [rows, [rows], 5, null],
  { data: { first: rows, mixed: [rows[0], 'a', rows[1], rows[2], [rows[3]], 7], none: [] }, success: true },
  [[], {}, [{}], [{}, {}]],
  '没有列表的长文字',
]

test('a text parsed in turns is the same as one parsed at once', async () => {
  for (const value of values) {
    for (const text of [JSON.stringify(value), JSON.stringify(value, null, 2)]) {
      for (const length of [0, 1, 30, 100, 10_000]) assert.deepEqual(await parseInTurns(Buffer.from(text), length), value)
    }
  }
})

test('pieces of a text are short, and together the same as one made at once', () => {
  for (const value of [...values, { at: undefined, none: {}, gaps: [undefined, 1], rows: Array(100).fill(rows[0]) }]) {
    const pieces = [...jsonPieces(value, 100)]
    assert.equal(pieces.join(''), JSON.stringify(value))
    assert.ok(pieces.every(({ length }) => length < 500))
  }
})

test('half a text is no JSON, wherever it ends', async () => {
  const text = JSON.stringify({ rows: [{ id: 1, name: '王' }, { id: 2 }], more: 1 })
  for (let end = 0; end < text.length; end++) await assert.rejects(parseInTurns(Buffer.from(text.slice(0, end)), 1), SyntaxError)
  for (const wrong of ['[{}{}]', '[{},,{}]', '[{},]', '[{"a":1}},{}]'])
    await assert.rejects(parseInTurns(Buffer.from(wrong), 1), SyntaxError)
})
