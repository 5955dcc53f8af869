import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { BrowserWindow } from 'electron'
import { createFakeClock } from '../../../test/fake-clock'
import { createMouseThrough } from './mouse-through'

test('a window takes the mouse again once that has left it, so that a finger finds it', async () => {
  const clock = createFakeClock()
  const mouse = { x: 15, y: 15 }
  let ignores = false
  const window = {
    isDestroyed: () => false,
    getBounds: () => ({ x: 10, y: 10, width: 100, height: 100 }),
    setIgnoreMouseEvents(ignore: boolean) {
      ignores = ignore
    },
  } as unknown as BrowserWindow
  const letMouseThrough = createMouseThrough(clock, { getCursorScreenPoint: () => mouse })

  letMouseThrough(window, true)
  await clock.advance(5000)
  assert.equal(ignores, true)
  mouse.x = 110
  await clock.advance(200)
  assert.deepEqual([ignores, clock.waiting()], [false, 0])

  // The page says it anew when the mouse comes back.
  letMouseThrough(window, true)
  assert.equal(ignores, true)
})
