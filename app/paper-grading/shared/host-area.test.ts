import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { HostArea } from './channels'
import { areaInWindow, roomBeside } from './host-area'

const area = (x: number, y: number, width: number, height: number): HostArea => ({ x, y, width, height })

test('the grading page gives way to what lies over its place, and takes the largest part that is left', () => {
  const tool = area(200, 60, 1200, 800)
  const updates = area(1060, 68, 320, 140)
  const files = area(1040, 760, 348, 90)
  assert.deepEqual(roomBeside(tool, []), tool)
  assert.deepEqual(roomBeside(tool, [area(0, 0, 150, 900)]), tool)
  assert.deepEqual(roomBeside(tool, [files]), area(200, 60, 1200, 700))
  assert.deepEqual(roomBeside(tool, [updates, files]), area(200, 60, 840, 800))
  assert.equal(roomBeside(tool, [area(0, 0, 1600, 900)]), null)
  const small = area(73, 52, 460, 300)
  assert.deepEqual(roomBeside(small, []), small, 'it scrolls where large letters leave no more')
  assert.equal(roomBeside(area(0, 0, 0, 0), []), null)
})

test('a place in a scaled page is found in its window, and never lies outside of it', () => {
  assert.deepEqual(areaInWindow(area(200, 64, 1000, 600), [1280, 720], 1.5), area(300, 96, 980, 624))
  assert.deepEqual(areaInWindow(area(-3, -0.2, 5000, 0), [1280, 720], 1), area(0, 0, 1280, 1))
  assert.equal(areaInWindow({ ...area(1, 1, 9, 9), height: undefined }, [1280, 720], 1), null)
  assert.equal(areaInWindow(area(1, Number.NaN, 9, 9), [1280, 720], 1), null)
})
