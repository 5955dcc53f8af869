import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { type TestContext, test } from 'node:test'
import type { BrowserWindow } from 'electron'
import { createAnnouncer } from '../../desktop/main/pushes'
import type { WindowPlacement } from '../../desktop/main/window-bounds'
import type { SmartAttendanceSession } from '../shared/session'
import { createRollCalls } from './roll-calls'
import type { FailureReport } from './school-reports'

function openRollCalls(context: TestContext) {
  context.mock.method(console, 'error', () => {})
  const windows: ReturnType<typeof createWindow>[] = []
  const failures: FailureReport[] = []

  function createWindow(hidden: boolean, onLoaded: (window: BrowserWindow) => void) {
    let gone = false
    let loading = true
    const heard: (SmartAttendanceSession | 'stop')[] = []
    const contents = Object.assign(new EventEmitter(), {
      isLoadingMainFrame: () => loading,
      getURL: () => 'file:///smart-attendance.html',
      isDestroyed: () => gone,
      mainFrame: { framesInSubtree: [{ send: (_name: string, session?: SmartAttendanceSession) => heard.push(session ?? 'stop') }] },
    })
    const close = () => {
      gone = true
      window.emit('closed')
    }
    const window = Object.assign(new EventEmitter(), { webContents: contents, isDestroyed: () => gone, close, destroy: close })
    const load = () => {
      loading = false
      onLoaded(window as unknown as BrowserWindow)
      contents.emit('did-stop-loading')
    }
    return { window, contents, hidden, heard, load, close, isGone: () => gone }
  }

  const rollCalls = createRollCalls({
    openPage({ options, onLoaded = () => {} }) {
      const opened = createWindow(options.show === false, onLoaded)
      windows.push(opened)
      return opened.window as unknown as BrowserWindow
    },
    placement: { fitBusinessWindowOptions: (options: object) => options } as unknown as WindowPlacement,
    announcer: createAnnouncer({ allWindows: () => [], allContents: () => [] }),
    own: () => ({ classId: '7', className: '三年级二班', schoolId: '1', schoolName: '实验小学' }),
    keepOneWindow(create) {
      let current: BrowserWindow | undefined
      return {
        current: () => current ?? null,
        open() {
          const created = !current
          current ??= create()
          return { window: current, created }
        },
        close() {},
      }
    },
    reportFailure: async (failure) => failures.push(failure),
  })
  return { rollCalls, windows, failures }
}

const auto = (sessionUuid: string, more = {}) => ({ mode: 'auto', sessionUuid, ...more })
const devices = (heard: readonly (SmartAttendanceSession | 'stop')[]) => heard.map((one) => (one === 'stop' ? one : one.deviceId))

test('each session of the school has one hidden window, and people have one that they see', (context) => {
  const { rollCalls, windows } = openRollCalls(context)
  rollCalls.start(auto('a'))
  rollCalls.start(auto('a', { deviceId: 'front' }))
  windows[0]?.load()
  rollCalls.start(auto('a', { deviceId: 'back' }))
  rollCalls.snapshot({ sessionId: 'b', mode: 'auto' })
  rollCalls.openSmartAttendanceManualWindow()
  rollCalls.openSmartAttendanceManualWindow()
  assert.deepEqual(
    windows.map(({ hidden }) => hidden),
    [true, true, false],
  )
  // What came while the page was loading is not told twice.
  assert.deepEqual(devices(windows[0]?.heard ?? []), ['front', 'back'])

  rollCalls.closeSmartAttendanceWindow()
  assert.deepEqual(
    windows.map(({ heard, isGone }) => [heard.at(-1), isGone()]),
    windows.map(() => ['stop', true]),
  )
  rollCalls.start(auto('a'))
  assert.equal(windows.length, 4)
})

test('a command without a session is refused, unless people take the roll by hand', (context) => {
  const { rollCalls, windows } = openRollCalls(context)
  for (const refused of [rollCalls.start({}), rollCalls.start(auto('')), rollCalls.snapshot({})]) {
    assert.deepEqual(refused, { success: false, message: '智能考勤缺少会话ID' })
  }
  assert.deepEqual([rollCalls.start({ mode: 'manual' }).success, windows.length], [true, 1])
})

test('the school hears when a hidden page fails, and its session can start again', (context) => {
  const { rollCalls, windows, failures } = openRollCalls(context)
  rollCalls.start(auto('a'))
  windows[0]?.contents.emit('render-process-gone', {}, { reason: 'crashed' })
  assert.deepEqual([windows[0]?.isGone(), failures.map(({ sessionId, phase }) => [sessionId, phase])], [true, [['a', 'auto_flow']]])
  rollCalls.start(auto('a'))
  assert.equal(windows.length, 2)
  windows[1]?.close()
  windows[1]?.contents.emit('did-fail-load', {}, -3, 'ERR_ABORTED')
  assert.equal(failures.length, 1)
})
