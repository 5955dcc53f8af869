import assert from 'node:assert/strict'
import { test } from 'node:test'
import { inSight, turned, WHOLE, zoomed } from './view'

test('however far a picture is flung, part of it stays in sight', () => {
  const [stage, portrait] = [
    [1000, 600],
    [300, 600],
  ] as const
  const flung = { ...WHOLE, x: 9000, y: -9000 }
  assert.deepEqual(inSight(flung, stage, portrait), { ...WHOLE, x: 590, y: -540 })
  assert.deepEqual(inSight(turned(flung, 90), stage, portrait), { ...turned(WHOLE, 90), x: 740, y: -390 })
  let large = { ...flung, x: 700 }
  while (large.zoom < 500) large = zoomed(large, 10)
  assert.equal(inSight(large, stage, portrait).x, 700)
})
