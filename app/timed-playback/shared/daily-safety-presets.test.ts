import assert from 'node:assert/strict'
import { test } from 'node:test'
import { byCategory, categories, firstByCategory, get, presets } from './daily-safety-presets'

test('every reminder has its own key and is short enough to be heard and read', () => {
  assert.equal(new Set(presets.map(({ key }) => key)).size, presets.length)
  assert.equal(categories.flatMap(({ value }) => byCategory(value)).length, presets.length)
  const tooLong = presets.filter(({ title, content }) => title.length > 9 || content.length > 54)
  assert.deepEqual(tooLong, [])
  assert.equal(get('weekend-safe')?.category, 'other')
  assert.deepEqual([get(''), byCategory('sports').length], [undefined, 0])
})

test('a category is gone through again and again, forwards and backwards', () => {
  const places: [string, number | undefined, string][] = [
    ['drowning', 1, 'drowning-six-no'],
    ['mental', 8, 'mental-care'],
    ['other', 4, 'personal-safe'],
    ['traffic', -1, 'traffic-pickup'],
    ['traffic', Number.NaN, 'traffic-trip'],
    ['sports', 3, 'campus-order'],
  ]
  for (const [category, offset, key] of places) assert.equal(firstByCategory(category, offset)?.key, key)
})
