/*
 * Checks where geometry puts handle and panel, with numbers worked out by hand for one or two
 * displays. The tests go through place, which fills in ten entries and a display of 1920 × 1040,
 * so each names only what it changes.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Point, Side } from './edge-shortcuts-model'
import { type EdgeDisplay, geometry, type PlacementOptions } from './geometry'

const display = (x: number, width = 1920, height = 1040, scale = 1): EdgeDisplay => ({ workArea: { x, y: 0, width, height }, scale })
const ONE = [display(0)]

/**
 * dockSide decides only while position is null or exactly between both edges; otherwise the nearer
 * edge wins.
 */
function place(dockSide: Side, position: Point | null = null, displays = ONE, options: Partial<PlacementOptions> = {}) {
  const placement = geometry({ dockSide, position }, displays, { entries: 10, ...options })
  assert.ok(placement)
  return placement
}

const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })

test('the handle stands at an edge, and the panel beside it takes no more than two thirds of the height', () => {
  const { capsule, panel } = place('right')
  // The handle's top is 0.65 × 1040 = 676. The panel needs 104 + 11 × 48 = 632, below the limit of
  // 693, and is centred on the handle: 676 + 30 − 316 = 390.
  assert.deepEqual([capsule, panel], [box(1900, 676, 20, 60), box(1788, 390, 112, 632)])
  assert.deepEqual([place('left').capsule.x, place('left').panel.x], [0, 20])
  // 25 entries would need 1352, so the limit holds: two thirds of 1040, rounded down.
  assert.equal(place('right', null, ONE, { entries: 25 }).panel.height, 693)
  assert.equal(place('right', null, [display(0, 1920, 40)]).capsule.height, 40)
  // A display without width is not usable, and with no other there is no placement.
  assert.equal(geometry({ dockSide: 'right', position: null }, [display(0, 0)], { entries: 1 }), undefined)
})

test('on a large screen everything is larger', () => {
  const { capsule, panel } = place('right', null, [display(0, 3840, 2080, 2)])
  assert.deepEqual([capsule, panel], [box(3800, 1352, 40, 120), box(3576, 780, 224, 1264)])
})

test('the handle goes to the nearer edge of the display where it was left', () => {
  // The second display begins at 1920, so its handle may stand from 1920 to 3820. A point outside
  // both goes to the display whose range is nearest.
  const two = [display(0), display(1920)]
  const rows: [position: Point, displays: EdgeDisplay[], side: Side, x: number][] = [
    [{ x: 900, y: 10 }, ONE, 'left', 0],
    [{ x: 950, y: 10 }, ONE, 'right', 1900],
    [{ x: 2000, y: 10 }, two, 'left', 1920],
    [{ x: 9000, y: 9000 }, two, 'right', 3820],
    // Its display is gone.
    [{ x: 3820, y: 10 }, ONE, 'right', 1900],
  ]
  for (const [position, displays, side, x] of rows) {
    const placement = place('right', position, displays)
    assert.deepEqual([placement.side, placement.capsule.x], [side, x], JSON.stringify(position))
  }
  assert.equal(place('left', { x: 950, y: 10 }, ONE).side, 'left', 'exactly between both edges')
  assert.equal(place('left', { x: 700, y: 10 }, ONE, { snap: false }).capsule.x, 700)
})

test('a second panel opens where there is room for it', () => {
  const secondary = { secondary: 180 }
  // The window takes 112 + 8 + 180 = 300 and grows to the left: 1788 − 188 = 1600.
  const right = place('right', null, ONE, secondary)
  assert.deepEqual([right.secondarySide, right.secondaryWidth, right.panel.x, right.panel.width], ['left', 180, 1600, 300])
  const left = place('left', null, ONE, secondary)
  assert.deepEqual([left.secondarySide, left.panel.x, left.panel.width], ['right', 20, 300])
  // Beside the menu and the gap only 250 − 112 − 8 = 130 are left, so the second panel shrinks and
  // the window fills the width.
  const narrow = place('right', null, [display(0, 250)], secondary)
  assert.deepEqual([narrow.secondaryWidth, narrow.panel.x, narrow.panel.width], [130, 0, 250])

  const { workArea } = ONE[0] as EdgeDisplay
  // There are 390 free above and 18 below, so the window grows up and its lower edge stays at
  // 1022.
  const low = place('right', null, ONE, { ...secondary, isTall: true })
  assert.deepEqual([low.grows, low.panel.y, low.panel.y + low.panel.height], ['up', workArea.y, right.panel.y + right.panel.height])
  const high = place('right', { x: 1900, y: 0 }, ONE, { ...secondary, isTall: true })
  assert.deepEqual(
    [high.grows, high.panel.y, high.panel.height, high.menuHeight],
    ['down', workArea.y, workArea.height, right.panel.height],
  )
})
