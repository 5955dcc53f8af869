import assert from 'node:assert/strict'
import { test } from 'node:test'
import { arrangeSheets } from './picture-sheets'

const formulas = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ width: 20 + ((index * 37) % 150), height: 16 + (index % 30) }))
const photo = { width: 2200, height: 1650 }

test('the formulas of a question share a sheet, on which none covers another', () => {
  for (const [sizes, sheets] of [
    [formulas(30), 1],
    [[...formulas(9), photo, ...formulas(9)], 2],
    [[photo, photo, photo, photo, photo], 5],
    [[{ width: 4000, height: 20 }, ...formulas(5)], 2],
  ] as const) {
    const arranged = arrangeSheets(sizes)
    assert.equal(arranged.length, sheets)
    assert.deepEqual(
      arranged.flatMap(({ places }) => places.map(({ index }) => index)).sort((one, other) => one - other),
      [...sizes.keys()],
    )
    for (const { width, height, places } of arranged)
      for (const [at, one] of places.entries()) {
        // Its name stands in front of each.
        const left = one.x - 80
        assert.ok(left >= 0 && one.x + one.width <= width && one.y + one.height <= height)
        assert.ok(one.width >= (sizes[one.index]?.width ?? 0), 'none is smaller than it came')
        for (const other of places.slice(at + 1))
          assert.ok(other.x - 80 >= one.x + one.width || other.y >= one.y + one.height || other.x + other.width <= left)
      }
  }
})
