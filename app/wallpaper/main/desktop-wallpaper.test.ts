import assert from 'node:assert/strict'
import { truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createTestFolder } from '../../../test/test-folder'
import type { RunCommand } from '../../desktop/main/run-command'
import { MAX_BYTES } from '../../desktop/shared/pictures'
import { attachDesktopWindow, readWindowsDesktopBackground } from './desktop-wallpaper'

const BOUNDS = { x: -1920, y: 0, width: 1920, height: 1080 }

const says =
  (output: unknown, { code = 0, errors = Buffer.alloc(0) } = {}): RunCommand =>
  async () => ({ code, output: Buffer.from(typeof output === 'string' ? output : JSON.stringify(output)), errors })

test('a window counts as attached only when Windows has shown that it is', async () => {
  const attached = { ok: true, kind: 'raised-workerw', parent: '0x1', icons: '0x2', worker: '0x1', bounds: BOUNDS }
  assert.deepEqual(await attachDesktopWindow('0x10', BOUNDS, says(attached)), attached)

  const failures: [RunCommand, string][] = [
    [says({ ok: false, error: 'window ownership changed' }), 'window ownership changed'],
    [says({ ...attached, icons: undefined }), 'Missing native attachment verification'],
    [says('Windows PowerShell'), 'Invalid native attachment response'],
    // An error in the code page of a Chinese Windows.
    [says('', { code: 1, errors: Buffer.from('bedcbef8b7c3cecaa1a3', 'hex') }), '拒绝访问。'],
    [() => Promise.reject(new Error('no end within 12000 ms')), 'no end within 12000 ms'],
  ]
  for (const [runCommand, error] of failures) assert.deepEqual(await attachDesktopWindow('0x10', BOUNDS, runCommand), { ok: false, error })
})

test('the scripts fit into a command line of Windows', async () => {
  let length = 0
  await attachDesktopWindow('0x7fffffffffffffff', BOUNDS, async (program, args) => {
    length = [program, ...args].join(' ').length
    throw new Error('long enough')
  })
  assert.ok(length > 10_000 && length < 32_767, String(length))
})

test('the file behind the desktop is read only when it is a picture', async (context) => {
  const folder = createTestFolder(context)
  const bitmap = Buffer.alloc(30)
  bitmap.write('BM')
  const colours = { color: '#204060', position: 4, monitorId: 'DISPLAY1' }
  const read = (file: string) => readWindowsDesktopBackground(says({ file, ...colours }), BOUNDS)
  for (const name of ['one.bmp', 'large.bmp']) writeFileSync(join(folder, name), bitmap)
  truncateSync(join(folder, 'large.bmp'), MAX_BYTES + 1)
  writeFileSync(join(folder, 'none.jpg'), 'no picture')

  assert.deepEqual(await read(join(folder, 'one.bmp')), { image: `data:image/bmp;base64,${bitmap.toString('base64')}`, ...colours })
  for (const file of ['none.jpg', 'large.bmp', 'missing.bmp'].map((name) => join(folder, name)).concat('', 'one.bmp')) {
    assert.deepEqual(await read(file), { image: null, ...colours }, file)
  }
  assert.deepEqual(await readWindowsDesktopBackground(says('', { code: 1 }), BOUNDS), { image: null })
})
