import assert from 'node:assert/strict'
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createTestFolder } from '../../../test/test-folder'
import { createCompactSettings, initializeV3Defaults, settingsFile } from './settings'

function openStore(context: TestContext, content?: string) {
  const folder = createTestFolder(context)
  const path = join(folder, 'settings.json')
  if (content !== undefined) writeFileSync(path, content)
  return { settings: createCompactSettings(settingsFile(path)), path, stored: () => JSON.parse(readFileSync(path, 'utf8')) }
}

test('values are kept by dotted paths, and ids never make lists', (context) => {
  const { settings, stored } = openStore(context)
  settings.setSync('realtime.broadcastProcessed.123456', ['a'])
  settings.setSync('wallpaper', 'blue')
  settings.setSync('wallpaper.names[0]', 'sea')
  settings.setSync('scores', [1])
  settings.setSync('scores.1', 2)
  const expected = {
    realtime: { broadcastProcessed: { 123456: ['a'] } },
    wallpaper: { names: { 0: 'sea' } },
    scores: [1, 2],
  }
  assert.deepEqual(stored(), expected)

  settings.setSync('scores.7000000', 3)
  assert.deepEqual(stored().scores, { 0: 1, 1: 2, 7000000: 3 })

  const mine = settings.getSync('realtime.broadcastProcessed') as Record<string, string[]>
  mine['123456']?.push('b')
  assert.deepEqual(settings.getSync('realtime.broadcastProcessed.123456'), ['a'])

  settings.unsetSync('wallpaper.names')
  assert.deepEqual([settings.hasSync('wallpaper.names'), settings.hasSync('wallpaper')], [false, true])
  assert.equal(settings.getSync('toString'), undefined)
  for (const key of ['', '__proto__.x', 'a.constructor']) assert.throws(() => settings.setSync(key, 1), /Invalid settings path/)
})

test('the file is written only for a change and read again after somebody else wrote it', (context) => {
  const { settings, path } = openStore(context, '{"a":{"b":[1,{"c":2}]}}')
  const before = statSync(path).ino
  settings.setSync('a.b', [1, { c: 2 }])
  settings.setSync({ a: { b: [1, { c: 2 }] } })
  settings.unsetSync('missing.path')
  assert.equal(statSync(path).ino, before)
  settings.setSync('a.b', [1, { c: 3 }])
  assert.notEqual(statSync(path).ino, before)

  writeFileSync(path, '{"a":"from elsewhere"}')
  assert.equal(settings.getSync('a'), 'from elsewhere')
})

test('a write that fails leaves the store as the disk is', () => {
  const settings = createCompactSettings({
    path: '/nowhere/settings.json',
    read: () => undefined,
    write() {
      throw new Error('disk full')
    },
  })
  assert.throws(() => settings.setSync('a', 1), /disk full/)
  assert.equal(settings.getSync('a'), undefined)
})

test('while another program holds the document, what was last known of it counts and nothing is written over it', (context) => {
  const errors = context.mock.method(console, 'error', () => {})
  const { path } = openStore(context, '{"a":1}')
  const file = settingsFile(path)
  let isHeld = false
  const read = () => {
    if (isHeld) throw new Error('held')
    return file.read()
  }
  const settings = createCompactSettings({ ...file, read })
  assert.equal(settings.getSync('a'), 1)

  isHeld = true
  writeFileSync(path, '{"a":2,"b":3}')
  assert.deepEqual([settings.getSync('a'), settings.getSync('b')], [1, undefined])
  assert.throws(() => settings.setSync('a', 4), /held/)
  assert.equal(errors.mock.callCount(), 1)

  isHeld = false
  assert.deepEqual(settings.getSync(), { a: 2, b: 3 })
})

test('a damaged document is put aside and the store starts empty', (context) => {
  const errors = context.mock.method(console, 'error', () => {})
  for (const damaged of ['{"a": 1', '', '[1]']) {
    const { settings, path, stored } = openStore(context, damaged)
    assert.equal(settings.getSync('a'), undefined)
    settings.setSync('a', 2)
    assert.deepEqual(stored(), { a: 2 })
    const aside = readdirSync(join(path, '..')).find((name) => name.startsWith('settings.json.corrupt-'))
    assert.equal(readFileSync(join(path, '..', aside ?? ''), 'utf8'), damaged)
  }
  assert.equal(errors.mock.callCount(), 3)
})

test('lists that ids made in earlier versions become objects, with one backup', (context) => {
  const record = { deviceToken: 't', tags: [1] }
  const legacy = JSON.stringify({
    classDataCache: { seats: [null, null, { students: [1, null] }], names: { 5: ['a'] } },
    realtime: { broadcastProcessed: [null, null, 'x', null, null, 'y'] },
    desktopDevice: { uid: [null, null, 'desktop-v3-1'], registration: { v2: [null, [null, record]] } },
  })
  const { settings, path, stored } = openStore(context, legacy)
  settings.hasSync('any')
  const compact = {
    classDataCache: { seats: { 2: { students: [1, null] } }, names: { 5: ['a'] } },
    realtime: { broadcastProcessed: { 2: 'x', 5: 'y' } },
    desktopDevice: { uid: { 2: 'desktop-v3-1' }, registration: { v2: { 1: { 1: record } } } },
  }
  assert.deepEqual(stored(), compact)

  writeFileSync(path, '{"realtime":{"broadcastCursor":[]}}')
  assert.deepEqual(settings.getSync('realtime'), { broadcastCursor: {} })
  assert.equal(readFileSync(`${path}.before-compact-v1.bak`, 'utf8'), legacy)
})

test('the first run sets the display switches, and only once takes back a course card nobody chose', (context) => {
  const { settings, stored } = openStore(context, '{"enableCourseDisplay":true,"enableAiFloat":true}')
  initializeV3Defaults(settings)
  assert.deepEqual(stored(), {
    enableCourseDisplay: false,
    enableAiFloat: true,
    enableExamCountdown: false,
    enableLeaveAttendance: false,
    enableFloatingIcon: false,
    welcomeWallpaperModeEnabled: true,
    courseDisplayConsentVersion: 1,
  })
  settings.setSync('enableCourseDisplay', true)
  initializeV3Defaults(settings)
  assert.equal(settings.getSync('enableCourseDisplay'), true)
})
