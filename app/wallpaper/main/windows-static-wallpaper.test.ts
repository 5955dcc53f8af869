import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createFakeConnection } from '../../../test/fake-connection'
import type { BroadcastSinks } from '../../broadcast/main'
import type { BroadcastMessage } from '../../broadcast/shared/broadcast-message'
import type { RunCommand } from '../../desktop/main/run-command'
import { createStaticWallpaper, type StaticWallpaperNeeds, wallpaperUrl } from './windows-static-wallpaper'

/** A classroom whose pictures are converted by a page that adds a mark. */
function open(context: TestContext, powerShell: { code?: number; output?: string; errors?: string } = { output: '{"ok":true}' }) {
  const auth = { classId: 302, token: 'secret' }
  const school = createFakeConnection(context, {
    auth,
    answer({ url }) {
      // Somebody logs the class out meanwhile.
      if (url.endsWith('late.png')) school.authSession.invalidate()
      return { body: Buffer.from(url) }
    },
  })
  const shown: string[] = []
  const changes: object[] = []
  const runCommand: RunCommand = async (_program, _args, { environment }) => {
    shown.push(readFileSync(environment?.WALLPAPER_FILE ?? '', 'utf8'))
    const { code = 0, output = '', errors = '' } = powerShell
    return { code, output: Buffer.from(output), errors: Buffer.from(errors) }
  }
  const pictures = {
    convert: async (bytes: Uint8Array) => ({ success: true, bytes: Buffer.from(`${bytes} as JPEG`), width: 1, height: 1 }),
  }
  const core = { ...school, platform: 'win32', pictures, runCommand }
  let sinks = {} as BroadcastSinks
  createStaticWallpaper(core as unknown as Parameters<typeof createStaticWallpaper>[0], {
    connection: { ...school, currentAddress: (url: string) => url },
    broadcast: { deliverTo: (taken) => void (sinks = { ...sinks, ...taken }) },
    displaySettings: {
      getWelcomeQuoteSettingsSync: () => ({ dynamicDesktop: { theme: 'blackboard', layoutMode: 'custom' } }),
      persistWelcomeQuoteSettingsSync: (change: object) => void changes.push(change),
    } as unknown as StaticWallpaperNeeds['displaySettings'],
    surface: { backgroundChanged: () => void changes.push({}) },
  })
  const send = (name: string, message: Partial<BroadcastMessage> = {}, { isMissed = false } = {}) =>
    sinks.setWallpaper({ type: 'image', id: name, mediaUrl: `/uploads/${name}`, ...message } as Parameters<typeof sinks.setWallpaper>[0], {
      isMissed,
    })
  return { ...school, send, shown, changes }
}

test('pictures become the background one after another, and the wallpaper shows it', async (context) => {
  const { send, shown, changes, requests } = open(context)
  const outcomes = await Promise.all([send('a.png'), send('b.png', { type: 'text' }), send('c.png')])
  assert.deepEqual(outcomes, [{ success: true }, { success: false, message: '壁纸请求必须是图片' }, { success: true }])
  assert.deepEqual(
    shown,
    ['a', 'c'].map((name) => `http://school.test/uploads/${name}.png as JPEG`),
  )
  assert.deepEqual(changes.slice(0, 2), [{ dynamicDesktop: { theme: 'system', layoutMode: 'custom' } }, {}])
  assert.equal(requests[0]?.headers?.Authorization, 'Bearer secret')
})

test('a picture that the class has missed does not take the place of a newer one', async (context) => {
  const { send, shown } = open(context)
  await send('new.png', { created_at: '2026-09-01 08:00:00' })
  assert.deepEqual(await send('old.png', { created_at: '2026-09-01 07:59:59' }, { isMissed: true }), { success: true })
  await send('newer.png', { created_at: '2026-09-01 08:00:01' }, { isMissed: true })
  assert.deepEqual(
    shown.map((picture) => /\w+(?=\.png)/.exec(picture)?.[0]),
    ['new', 'newer'],
  )
})

test('a picture that is on its way when the class logs out does not reach Windows', async (context) => {
  const { send, shown } = open(context)
  assert.deepEqual(await send('late.png'), { success: false, message: '班级身份已切换，已取消壁纸设置' })
  assert.deepEqual(shown, [])
})

test('whoever sent a picture hears why Windows does not show it', async (context) => {
  const errors = 'Windows 未返回刚设置的壁纸路径，可能被系统策略阻止\r\n'
  const { send, changes } = open(context, { code: 1, errors })
  assert.deepEqual(await send('a.png'), { success: false, message: errors.trim() })
  assert.deepEqual(changes, [])
})

test('a disk that takes no picture is told in plain words', async (context) => {
  const { send, shown, userData } = open(context)
  writeFileSync(join(userData, 'desktop-wallpapers'), 'no folder')
  assert.deepEqual(await send('a.png'), { success: false, message: '图片无法保存，请检查教室电脑的磁盘空间' })
  assert.deepEqual(shown, [])
})

test("the class's login fetches nothing but uploads of its own school", () => {
  const school = 'https://school.example:8443'
  assert.equal(wallpaperUrl('/uploads/a/../清晨.jpg', school), `${school}/uploads/%E6%B8%85%E6%99%A8.jpg`)
  const refused = [
    '/uploads/../api/v2/classes',
    '/uploads/%2e%2e/api/v2/classes',
    '/other/a.jpg',
    'https://school.example/uploads/a.jpg',
    'http://school.example:8443/uploads/a.jpg',
    'https://teacher:secret@school.example:8443/uploads/a.jpg',
    '//elsewhere.example/uploads/a.jpg',
    'file:///uploads/a.jpg',
  ]
  for (const address of refused) assert.throws(() => wallpaperUrl(address, school), /壁纸必须使用本系统上传的图片/, address)
})
