import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { test } from 'node:test'
import type { BrowserWindow } from 'electron'
import { createFakeClock } from '../../../test/fake-clock'
import { createMainWindowControl, type MainWindowNeeds } from './main-window'

test('minimising and closing put the window away, but a logout and quitting close it', () => {
  for (const leave of ['minimize', 'close'] as const) {
    const { control, window, told } = open()
    control.showMainWindowAndHideFloating()
    told.length = 0
    window()?.[leave]()
    assert.deepEqual([window()?.isVisible(), told[0]], [false, 'widgets open'])
  }

  const loggedOut = open({ supervision: { isLocked: () => true } })
  loggedOut.control.closeMainWindowWithoutFloatingRestore()
  assert.equal(loggedOut.control.current(), null)

  const quitting = open({ supervision: { isLocked: () => true }, isQuiting: () => true })
  quitting.window()?.close()
  assert.deepEqual([quitting.control.current(), quitting.told], [null, []])
})

test('a locked window comes up again whatever a child tries', () => {
  const { control, window, told } = open({ supervision: { isLocked: () => true } })
  window()?.minimize()
  window()?.close()
  assert.deepEqual([control.visibility().visible, control.visibility().minimized, told], [true, false, []])
})

test('the welcome page may put the window away, unless a person has opened it', () => {
  const { control, told } = open()
  const ask = control.setWelcomeAutoVisibility
  assert.deepEqual(ask({ mode: 'show', reason: 'auto' }), { success: true, mode: 'show', skipped: 'startup-hidden-policy' })
  assert.equal(control.visibility().visible, false)
  ask({ mode: 'show' })
  assert.equal(control.visibility().visible, true)
  ask({ mode: 'Show' })
  assert.equal(control.visibility().visible, false)
  ask({ mode: 'hide' })
  assert.deepEqual(told, ['widgets make room', 'widgets open'])

  control.showMainWindowAndHideFloating()
  assert.deepEqual(ask({ mode: 'hide' }), { success: true, mode: 'hide', skipped: 'manual-override' })
  control.hideMainWindowAndRestoreFloating()
  assert.deepEqual(ask({ mode: 'hide' }), { success: true, mode: 'hide' })
})

test('the window does not go from under the hands of whoever works in it', async () => {
  const { control, clock } = open()
  const ask = control.setWelcomeAutoVisibility
  ask({ mode: 'show' })
  control.noteUse()
  assert.deepEqual(ask({ mode: 'hide' }), { success: true, mode: 'hide', skipped: 'in-use' })
  control.scheduleMinimizeMainToFloatingAfterLoad()
  await clock.advance(59_000)
  ask({ mode: 'hide' })
  assert.equal(control.visibility().visible, true)
  await clock.advance(1000)
  ask({ mode: 'hide' })
  assert.equal(control.visibility().visible, false)
})

test('a start shows the window as the settings say, and always when it was asked to', async () => {
  const cases: [Partial<MainWindowNeeds>, shown: boolean][] = [
    [{}, false],
    [{ startMinimized: () => false }, false],
    [{ startMinimized: () => false, showWelcomeOnStartup: () => true }, true],
    [{ startMinimized: () => true, showWelcomeOnStartup: () => true }, false],
    [{ showMainWindowSwitch: true }, true],
  ]
  for (const [settings, shown] of cases) {
    const { control, clock, told } = open(settings)
    control.scheduleMinimizeMainToFloatingAfterLoad()
    await clock.advance(0)
    assert.deepEqual([control.visibility().visible, told], [shown, [shown ? 'widgets make room' : 'widgets open']])
  }

  for (const [settings, shown] of [
    [{ startMinimized: () => false, showWelcomeOnStartup: () => true }, false],
    [{ showMainWindowSwitch: true }, true],
  ] as const) {
    const { control, clock } = open(settings)
    control.staysAwayAtStart(() => true)
    control.scheduleMinimizeMainToFloatingAfterLoad()
    await clock.advance(0)
    assert.equal(control.visibility().visible, shown, 'a lesson is on')
  }

  const { control, clock } = open()
  control.reveal()
  control.scheduleMinimizeMainToFloatingAfterLoad()
  await clock.advance(0)
  assert.equal(control.visibility().visible, true, 'somebody has opened it meanwhile')
})

test('the bell leaves the window alone in which a class answers', () => {
  const { control } = open({ stage: { now: () => [{ kind: 'quiz', origin: 'local', state: 'shown' }] } })
  control.setWelcomeAutoVisibility({ mode: 'show' })
  assert.equal(control.setWelcomeAutoVisibility({ mode: 'hide' }).skipped, 'in-use')
})

function open(settings: Partial<MainWindowNeeds> = {}) {
  const told: string[] = []
  const clock = createFakeClock()
  const control = createMainWindowControl({
    clock,
    settings: { get: () => false } as unknown as MainWindowNeeds['settings'],
    announcer: { pushToWindow() {} } as unknown as MainWindowNeeds['announcer'],
    openPage: fakeWindow,
    bounds: () => ({ x: 0, y: 0, width: 1280, height: 800, minWidth: 960, minHeight: 640 }),
    workArea: () => ({ x: 0, y: 0, width: 1920, height: 1040 }),
    title: 'Tavrel',
    showMainWindowSwitch: false,
    startMinimized: () => true,
    showWelcomeOnStartup: () => false,
    stage: { now: () => [] },
    supervision: { isLocked: () => false },
    isQuiting: () => false,
    balloon: (text) => void told.push(text),
    ...settings,
  })
  control.on('away', () => told.push('widgets open'))
  control.on('forward', () => told.push('widgets closed'))
  control.on('unasked', () => told.push('widgets make room'))
  control.createMainWindow()
  return { control, clock, told, window: control.current }
}

/** As the platform's: minimising cannot really be refused, only undone; closing can. */
function fakeWindow(): BrowserWindow {
  const state = { visible: false, minimized: false, gone: false }
  const events = new EventEmitter()
  return Object.assign(events, {
    isDestroyed: () => state.gone,
    isVisible: () => state.visible,
    isMinimized: () => state.minimized,
    isMaximized: () => false,
    isFullScreen: () => false,
    getBounds: () => ({ x: 0, y: 0, width: 1280, height: 800 }),
    setMinimumSize() {},
    show: () => void (state.visible = true),
    hide: () => void (state.visible = false),
    restore: () => void (state.minimized = false),
    focus() {},
    minimize() {
      state.minimized = true
      events.emit('minimize', { preventDefault() {} })
    },
    close() {
      let kept = false
      events.emit('close', { preventDefault: () => (kept = true) })
      if (kept) return
      state.gone = true
      events.emit('closed')
    },
  }) as unknown as BrowserWindow
}
