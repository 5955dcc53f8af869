import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import { createTestFolder } from '../../../test/test-folder'
import type { DesktopBackground } from '../shared/snapshot'
import { createSystemWallpaperMonitor } from './system-wallpaper-monitor'

const SCREEN = { x: 0, y: 0, width: 1920, height: 1080 }

function open(directories: string[] = []) {
  const clock = createFakeClock()
  const reads: ((background: DesktopBackground) => void)[] = []
  let changes = 0
  const monitor = createSystemWallpaperMonitor({
    clock,
    readBackground: () => new Promise((resolve) => void reads.push(resolve)),
    getDirectories: () => directories,
    onChange: () => void changes++,
  })
  return { clock, reads, monitor, changes: () => changes }
}

test('Windows is asked once a minute for its picture, and again as soon as that has changed', async () => {
  const { clock, reads, monitor, changes } = open()
  const [first, second] = [monitor.read(SCREEN), monitor.read(SCREEN)]
  assert.equal(reads.length, 1)

  for (let hints = 0; hints < 10; hints++) monitor.changed()
  await clock.advance(250)
  assert.deepEqual([monitor.revision(), changes()], [1, 1])
  reads[0]?.({ image: 'old' })
  await clock.settle()
  reads[1]?.({ image: 'new' })
  assert.deepEqual(await Promise.all([first, second, monitor.read(SCREEN)]), Array(3).fill({ image: 'new' }))

  await clock.advance(61_000)
  void monitor.read(SCREEN)
  assert.equal(reads.length, 3)
  monitor.dispose()
  assert.equal(clock.waiting(), 0)
})

test('a new file among the themes of Windows is a change', async (context) => {
  const folder = createTestFolder(context)
  const { clock, monitor, changes } = open([join(folder, 'missing'), folder])
  context.after(monitor.dispose)
  void monitor.read(SCREEN)
  writeFileSync(join(folder, 'TranscodedWallpaper'), 'picture')
  // The folder may tell of the file at any moment, which puts the change off a little.
  for (let seconds = 0; changes() === 0 && seconds < 60; seconds++) await clock.advance(1000)
  assert.ok(changes() > 0)
})
