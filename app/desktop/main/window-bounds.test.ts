import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { BrowserWindow, Display } from 'electron'
import { createWindowPlacement, fitContentWindowOptions, normalWindowBounds } from './window-bounds'

const area = (width: number, height: number, x = 0, y = 0) => ({ x, y, width, height })

test('a content window fits the work area and keeps its other options', () => {
  assert.deepEqual(fitContentWindowOptions({ width: 1400, height: 900, resizable: false, title: '作业' }, area(1366, 728)), {
    ...{ x: 16, y: 14, width: 1334, height: 699 },
    ...{ minWidth: 420, minHeight: 300, resizable: true, title: '作业' },
  })
  // On Windows a transparent window has no edge to resize it by, and may turn opaque.
  assert.equal(fitContentWindowOptions({ transparent: true }, area(1366, 728)).resizable, false)
  const beside = fitContentWindowOptions({ width: 900, minWidth: 960, x: 5000, y: Number.NaN }, area(1920, 1040, 1920, 0))
  assert.deepEqual([beside.x, beside.y, beside.minWidth], [1920 + 1920 - 900 - 16, 170, 900])
})

test('the main and the login window lie inside any work area', () => {
  assert.deepEqual(normalWindowBounds(area(1920, 1040)), { x: 160, y: 40, width: 1600, height: 960, minWidth: 960, minHeight: 640 })
  assert.equal(normalWindowBounds(area(3840, 2120)).width, 3200)
  assert.equal(normalWindowBounds(area(3840, 2120), 'login').height, 1400)
  for (const kind of ['main', 'login'] as const) {
    for (const screen of [area(1280, 680, -1280, 40), area(853, 440), area(1, 1)]) {
      const bounds = normalWindowBounds(screen, kind)
      assert.ok(Object.values(bounds).every(Number.isInteger))
      assert.ok(bounds.x >= screen.x && bounds.x + bounds.width <= screen.x + screen.width)
      assert.ok(bounds.y >= screen.y && bounds.y + bounds.height <= screen.y + screen.height)
      assert.ok(bounds.minWidth <= screen.width && bounds.minHeight <= screen.height)
    }
  }
})

test('a business window opens on the display of its parent, else under the pointer, and grows on a large one', () => {
  const display = (workArea: Electron.Rectangle) => ({ workArea, bounds: workArea }) as Display
  const { fitBusinessWindowOptions } = createWindowPlacement({
    getDisplayMatching: ({ x }) => display(area(1000, 800, x)),
    getDisplayNearestPoint: ({ x }) => display(area(1000, 800, x)),
    getCursorScreenPoint: () => ({ x: 3000, y: 0 }),
  })
  const parent = (gone: boolean) => ({ isDestroyed: () => gone, getBounds: () => area(10, 10, 1000) }) as BrowserWindow
  assert.equal(fitBusinessWindowOptions({ width: 500, parent: parent(false) }).x, 1250)
  assert.equal(fitBusinessWindowOptions({ width: 500, parent: parent(true) }).x, 3250)

  const large = {
    getDisplayNearestPoint: () => display(area(3840, 2160)),
    getDisplayMatching: () => assert.fail(),
    getCursorScreenPoint: () => ({ x: 0, y: 0 }),
  }
  const { width, height } = createWindowPlacement(large).fitBusinessWindowOptions({ width: 600 })
  assert.deepEqual([width, height], [1200, 1400])
})

test('a floating widget stays on the screen', () => {
  const { validateWindowBounds } = createWindowPlacement({
    getDisplayNearestPoint: () => ({ bounds: area(1920, 1080, 100, 50), workArea: area(1920, 1000, 100, 90) }) as Display,
    getDisplayMatching: () => assert.fail(),
    getCursorScreenPoint: () => assert.fail(),
  })
  const cases: [number[], object][] = [
    [[300, 200, 200, 300], { x: 300, y: 200, height: 300 }],
    [[90, 40, 200, 300], { x: 110, y: 60, height: 300 }],
    [[1900, 950, 200, 300], { x: 1810, y: 740, height: 300 }],
    [[300, 100, 200, 990], { x: 300, y: 70, height: 960 }],
  ]
  for (const [[x = 0, y = 0, width = 0, height = 0], kept] of cases) assert.deepEqual(validateWindowBounds(x, y, width, height), kept)
})
