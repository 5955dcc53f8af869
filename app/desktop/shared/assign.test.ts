import assert from 'node:assert/strict'
import { test } from 'node:test'
import { assign } from './assign'

// The check of types fails where one of these mistakes is no error any more.
test('fields are changed together, and only those that are there, to what they may be', () => {
  const paper: { status: 'open' | 'closed'; at: number; left?: number } = { status: 'open', at: 1, left: 2 }
  const later: Partial<typeof paper> = { at: 3 }
  assert.equal(assign(paper, { status: 'closed', left: undefined }), paper)
  assert.deepEqual(assign(paper, later), { status: 'closed', at: 3, left: undefined })

  // @ts-expect-error: a misspelt field
  assign(paper, { statsu: 'open' })
  // @ts-expect-error: a misspelt field beside another
  assign(paper, { at: 1, statsu: 'open' })
  // @ts-expect-error: a value that the field does not have
  assign(paper, { status: 'opne' })
  // @ts-expect-error: nothing, where there has to be something
  assign(paper, { at: later.at })
})
