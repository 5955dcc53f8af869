import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { test } from 'node:test'
import type { BrowserWindow } from 'electron'
import { createFakeClock } from '../../../test/fake-clock'
import { createTopmost } from './topmost'

test('a window that was let go stays among the others, though its page comes later', async () => {
  const clock = createFakeClock()
  let isOnTop = false
  const webContents = Object.assign(new EventEmitter(), { isLoadingMainFrame: () => true, getURL: () => '', isDestroyed: () => false })
  const window = {
    isDestroyed: () => false,
    isMinimized: () => false,
    setVisibleOnAllWorkspaces() {},
    setAlwaysOnTop(is: boolean) {
      isOnTop = is
    },
    webContents,
  } as unknown as BrowserWindow
  const hold = createTopmost(clock)
  hold(window)
  await clock.advance(200)
  assert.equal(isOnTop, true)
  hold.letGo(window)
  await clock.advance(1000)
  webContents.emit('did-stop-loading')
  assert.equal(isOnTop, false)
})
