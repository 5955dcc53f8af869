import assert from 'node:assert/strict'
import fs from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createTestFolder } from '../../../test/test-folder'
import { createBackgroundFile } from './background-file'
import { appendWhole, replaceFile, writeWhole } from './files'

test('on a full disk no write leaves a part of itself behind, and what was there stays', async (context) => {
  context.mock.method(console, 'error', () => {})
  const folder = createTestFolder(context)
  const path = join(folder, 'notes')
  let isFull = false
  const notes = createBackgroundFile(path, function* () {
    yield 'half'
    if (isFull) throw new Error('ENOSPC')
    yield ' and half'
  })
  assert.equal(await notes.save(), true)

  isFull = true
  const sync = context.mock.method(fs, 'fsyncSync', () => {
    throw new Error('ENOSPC')
  })
  assert.equal(await notes.save(), false)
  assert.throws(() => appendWhole(path, 'more'))
  assert.throws(() => writeWhole(path, 'other'))
  // A folder stands in its place.
  fs.mkdirSync(join(folder, 'taken', 'by'), { recursive: true })
  await assert.rejects(replaceFile(join(folder, 'taken'), 'other'))
  assert.deepEqual([fs.readdirSync(folder), fs.readFileSync(path, 'utf8')], [['notes', 'taken'], 'half and half'])

  sync.mock.restore()
  isFull = false
  assert.equal(await notes.settle(), true)
  notes.close()
})
