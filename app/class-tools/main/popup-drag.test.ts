/*
 * Drives the drag handler with a plain object as the window and two displays side by side, the
 * second narrower than the popup. The steps build on one another, since `bounds` keeps the result
 * of each move.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Display, Rectangle } from 'electron'
import { createPopupDrag } from './popup-drag'

test('a dragged popup follows the pointer and stays within the display under its middle', () => {
  const first = { workArea: { x: 0, y: 0, width: 1920, height: 1040 } } as Display
  const second = { workArea: { x: 1920, y: 100, width: 400, height: 700 } } as Display
  let bounds: Rectangle = { x: 730, y: 275, width: 460, height: 490 }
  const drag = createPopupDrag({
    popup: () => ({ getBounds: () => bounds, setBounds: (next) => void (bounds = next as Rectangle) }),
    screen: { getDisplayNearestPoint: ({ x }) => (x < 1920 ? first : second) },
  })
  const moveTo = (screenX: unknown, screenY: unknown) => {
    drag({ phase: 'move', screenX, screenY })
    return [bounds.x, bounds.y, bounds.width, bounds.height]
  }
  const untouched = [730, 275, 460, 490]

  assert.deepEqual(moveTo(0, 0), untouched)
  // A coordinate given as a string is refused, so no drag starts.
  drag({ phase: 'start', screenX: '800', screenY: 300 })
  assert.deepEqual(moveTo(0, 0), untouched)

  drag({ phase: 'start', screenX: 800, screenY: 300 })
  // 730 + 10.4 rounds to 740, and 275 - 10 gives 265.
  assert.deepEqual(moveTo(810.4, 290), [740, 265, 460, 490])
  assert.deepEqual(moveTo(Number.NaN, 290), [740, 265, 460, 490])
  // Held at the left edge, and at 1040 - 490 = 550 below.
  assert.deepEqual(moveTo(-500, 5000), [0, 550, 460, 490])
  // The middle now lies on the second display, whose left edge holds the popup though 460 exceeds
  // its 400.
  assert.deepEqual(moveTo(2100, 0), [1920, 100, 460, 490])
  drag({ phase: 'end' })
  assert.deepEqual(moveTo(800, 300), [1920, 100, 460, 490])
})
