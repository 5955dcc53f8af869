import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { test } from 'node:test'
import type { App, BrowserWindow } from 'electron'
import { installClientWindowAppearance } from './window-appearance'

test('a window comes up without its icon, whose file somebody has cleaned away', async () => {
  const app = Object.assign(new EventEmitter(), { whenReady: async () => {} })
  const done: string[] = []
  const window = {
    isDestroyed: () => false,
    removeMenu: () => done.push('no menu'),
    setMenuBarVisibility() {},
    setIcon() {
      throw new Error('Failed to load image from path')
    },
  } as unknown as BrowserWindow
  const menu = { setApplicationMenu: () => done.push('no menu at all') }
  installClientWindowAppearance({ app: app as unknown as App, allWindows: () => [window], menu, root: '/', platform: 'win32' })
  app.emit('browser-window-created', {}, window)
  assert.deepEqual(done, ['no menu'])
})
