import assert from 'node:assert/strict'
import { test } from 'node:test'
import { presentationGeometry } from './presentation-geometry'

const display = (width: number, height: number, x = 0) => ({
  bounds: { x, y: 0, width, height },
  workArea: { x, y: 0, width, height: height - 40 },
})

test('the overlays stand at the edges of their display, as large as it asks for', () => {
  const full = display(1920, 1080)
  assert.deepEqual(presentationGeometry('banner', full), { x: 336, y: 8, width: 1248, height: 60 })
  assert.deepEqual(presentationGeometry('controls', full), { x: 1572, y: 924, width: 332, height: 100 })
  assert.deepEqual(presentationGeometry('canvas', full), full.bounds)
  assert.deepEqual(presentationGeometry('controls', display(3840, 2160)), { x: 3160, y: 1904, width: 664, height: 200 })
  // Dragged there while the display was larger.
  assert.deepEqual(presentationGeometry('controls', display(1366, 768, 1920), { x: 5000, y: -20 }), {
    x: 2954,
    y: 0,
    width: 332,
    height: 100,
  })
})
