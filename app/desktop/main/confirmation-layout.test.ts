import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { test } from 'node:test'
import type { BrowserWindow, Display, Rectangle } from 'electron'
import { createConfirmationWindowLayout } from './confirmation-layout'

const layoutOn = (width: number) =>
  createConfirmationWindowLayout({ getDisplayMatching: () => ({ workArea: { x: 100, y: 0, width, height: 800 } }) as Display })

test('two confirmation windows stand side by side while both are up', () => {
  const layout = layoutOn(1920)
  const hygiene = fakeWindow({ x: 500, y: 100, width: 1200, height: 900 })
  const attendance = fakeWindow({ x: 400, y: 200, width: 600, height: 501 })
  layout.register('hygiene', hygiene.window)
  layout.register('attendance', attendance.window)

  layout.show(hygiene.window)
  assert.equal(hygiene.bounds.x, 500)
  layout.show(attendance.window)
  assert.deepEqual(hygiene.bounds, { x: 116, y: 0, width: 936, height: 800 })
  assert.deepEqual(attendance.bounds, { x: 1404, y: 150, width: 600, height: 501 })
  assert.ok(!hygiene.window.isResizable())

  layout.expand(attendance.window, { x: 0, y: 0, width: 1000, height: 700 })
  assert.equal(attendance.bounds.width, 936)

  hygiene.window.hide()
  assert.deepEqual(attendance.bounds, { x: 0, y: 0, width: 1000, height: 700 })
  assert.deepEqual(hygiene.bounds, { x: 500, y: 100, width: 1200, height: 900 })
  assert.ok(hygiene.window.isResizable())
})

test('a window that closed is forgotten, and a narrow screen still holds both', () => {
  const layout = layoutOn(120)
  const first = fakeWindow({ x: 0, y: 0, width: 500, height: 300 })
  const second = fakeWindow({ x: 0, y: 0, width: 500, height: 300 })
  layout.register('hygiene', first.window)
  layout.register('attendance', second.window)
  layout.show(first.window)
  layout.show(second.window)
  assert.deepEqual([first.bounds.width, second.bounds.width, first.bounds.x], [45, 45, 110])

  second.window.destroy()
  assert.equal(first.bounds.width, 500)
  layout.expand(first.window, { x: 1, y: 1, width: 80, height: 80 })
  assert.equal(first.bounds.width, 80)
})

test('a question makes room for a message that would lie on it, and takes its room again', () => {
  const layout = layoutOn(1920)
  const own = { x: 570, y: 80, width: 980, height: 720 }
  const { window } = fakeWindow(own)
  layout.register('hygiene', window)
  layout.show(window)
  layout.makeRoom([{ x: 1480, y: 540, width: 540, height: 260 }])
  assert.deepEqual(window.getBounds(), { ...own, x: 500 })
  layout.expand(window, { x: 340, y: 0, width: 1440, height: 800 })
  assert.deepEqual(window.getBounds(), { x: 100, y: 0, width: 1380, height: 800 })
  layout.makeRoom([], 110)
  assert.deepEqual(window.getBounds(), { x: 340, y: 110, width: 1440, height: 690 })
  // Below many banners, nobody could read the question.
  layout.makeRoom([], 500)
  assert.deepEqual(window.getBounds(), { x: 340, y: 0, width: 1440, height: 800 })
})

function fakeWindow(bounds: Rectangle) {
  const state = { bounds, visible: false, resizable: true, gone: false }
  const events = new EventEmitter()
  const become = (visible: boolean, event: string) => () => {
    state.visible = visible
    events.emit(event)
  }
  const window = Object.assign(events, {
    isDestroyed: () => state.gone,
    isVisible: () => state.visible,
    isMinimized: () => false,
    isResizable: () => state.resizable,
    setResizable: (resizable: boolean) => void (state.resizable = resizable),
    getBounds: () => state.bounds,
    setBounds: (next: Rectangle) => void (state.bounds = next),
    show: become(true, 'show'),
    hide: become(false, 'hide'),
    destroy() {
      state.gone = true
      events.emit('closed')
    },
  }) as unknown as BrowserWindow
  return {
    window,
    get bounds() {
      return state.bounds
    },
  }
}
