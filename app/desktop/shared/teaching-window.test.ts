import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isTeachingWindow } from './teaching-window'

const FULL = { left: 0, top: 0, width: 1920, height: 1080, screenLeft: 0, screenTop: 0, screenWidth: 1920, screenHeight: 1080 }
const SMALL = { ...FULL, width: 800 }

test('a teacher teaches with slides, a full page or a whiteboard, not with any window', () => {
  const rows: [window: object, isTaught: boolean][] = [
    [{ ...FULL, processName: 'POWERPNT' }, true],
    [{ ...SMALL, processName: 'POWERPNT' }, false],
    [{ ...FULL, processName: 'chrome', left: -4, top: 4, width: 1914, height: 1074 }, true],
    [{ ...FULL, processName: 'chrome', left: 5 }, false],
    [{ ...FULL, processName: 'chrome', screenWidth: undefined }, false],
    [{ ...SMALL, processName: 'board', title: '电子白板 2' }, true],
    [{ ...FULL, processName: 'soffice', title: 'Lesson - Presentation' }, true],
    [{ ...FULL, processName: 'explorer', title: null }, false],
    [{ ...FULL, processName: 'chrome', pid: 7 }, false],
    [{ ...FULL, processName: 'chrome', hasForegroundWindow: false }, false],
  ]
  for (const [window, isTaught] of rows) {
    assert.equal(isTeachingWindow({ hasForegroundWindow: true, pid: 12, ...window }, 7), isTaught, JSON.stringify(window))
  }
})
