import assert from 'node:assert/strict'
import { test } from 'node:test'
import { editsOf, follow, isEdited, settle } from './draft'

const stored = { volume: 5, names: ['甲'], quiet: false }

test('only what differs from what is stored is to be saved', () => {
  assert.deepEqual(editsOf({ stored, values: { volume: 8, names: ['甲'], quiet: false } }), { volume: 8 })
  assert.equal(isEdited({ stored, values: structuredClone(stored) }), false)
})

test('a change from elsewhere shows, except over what is being edited', () => {
  const draft = follow({ stored, values: { ...stored, volume: 8 } }, { volume: 6, quiet: true })
  assert.deepEqual(draft.values, { volume: 8, names: ['甲'], quiet: true })
  assert.deepEqual(editsOf(draft), { volume: 8 })
})

test('what is edited while a save goes on is still to be saved', () => {
  // Sent: volume 8 and two names. Meanwhile the volume went on to 9; the names were stored without their spaces.
  const draft = settle(
    { stored, values: { ...stored, volume: 9, names: ['甲 ', '乙'] } },
    { volume: 8, names: ['甲 ', '乙'] },
    { names: ['甲', '乙'] },
  )
  assert.deepEqual(draft.values, { volume: 9, names: ['甲', '乙'], quiet: false })
  assert.deepEqual(editsOf(draft), { volume: 9 })
})
