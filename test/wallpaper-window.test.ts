import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { DynamicDesktopBridge, WallpaperRuntimeStatus } from '../app/wallpaper/shared/channels'
import { chooseInTray, crashPage, listWindows, sendWindowMessage, setDisplays } from '../browser-shell/control'
import { MEDIA } from '../school/media-list'
import { openClassroom } from './classroom'
import { openSettings } from './main-window'
import { TASKBAR_CREATED } from './programs/wallpaper'
import type { Room } from './room'

declare const dynamicDesktop: DynamicDesktopBridge

const scripts = (room: Room, part: string) => room.programs.told('powershell').filter(({ script }) => script.includes(`::${part}(`))
/** The script with `part` in it that Windows got as the `time`th of its kind. */
const whenTold = (room: Room, part: string, time: number) =>
  room.programs.whenTold('powershell', (call) => scripts(room, part).indexOf(call) === time - 1)

const wallpaper = async (room: Room) => (await listWindows(room.client.process)).find(({ page }) => page === 'dynamic-desktop')

async function whenShown(room: Room) {
  await room.screen.locator('.window:not(.hidden) iframe[data-page="dynamic-desktop"]').waitFor()
  return wallpaper(room)
}

test('the wallpaper lies behind the icons, and comes back whenever Windows has lost it', async () => {
  const room = await openClassroom({ windows: true, loggedIn: true })
  const { process } = room.client
  const shown = await whenShown(room)
  assert.deepEqual(shown?.bounds, { x: 0, y: 0, width: 1920, height: 1080 })

  await setDisplays(process, [{ bounds: { x: 0, y: 0, width: 1280, height: 720 }, scaleFactor: 1.5 }])
  const { script } = await whenTold(room, 'Attach', 2)
  assert.match(script, /::Attach\(0x[\da-f]+, 0, 0, 1920, 1080, \d+\)/)

  await sendWindowMessage(process, 'dashboard-shell', TASKBAR_CREATED)
  await room.letPass(1500)
  await whenTold(room, 'Attach', 3)

  await crashPage(process, 'dynamic-desktop')
  await room.letPass(3000)
  await whenTold(room, 'Attach', 4)
  assert.notEqual((await whenShown(room))?.id, shown?.id)

  await (await room.page('dashboard-shell')).evaluate(() => desktop.tell('logout'))
  await room.gone('dynamic-desktop')
  await whenTold(room, 'RefreshHost', 1)
})

test('at its end the client waits until the desktop is as it was', async () => {
  const room = await openClassroom({ windows: true, loggedIn: true })
  await whenShown(room)
  let painted = false
  room.programs.answer('powershell', async ({ script }) => {
    if (!script.includes('::RefreshHost(')) return undefined
    await new Promise((resolve) => setTimeout(resolve, 300))
    painted = true
    return 'True'
  })
  await chooseInTray(room.client.process, '退出程序')
  await room.client.ended
  assert.ok(painted)
})

test('a picture that a teacher sends becomes the background, and a file that is no picture is refused with the reason', async () => {
  const room = await openClassroom({ windows: true, loggedIn: true })
  const page = await room.page('dynamic-desktop')
  await whenShown(room)
  const background = () => page.evaluate(() => dynamicDesktop.background())
  const before = (await background()).image ?? ''

  const { broadcasts } = room.school
  const refused = broadcasts.send({ messageType: 'image', ...MEDIA.text, setAsWallpaper: true })
  const taken = broadcasts.send({ messageType: 'image', ...MEDIA.wallpaper, metadata: { setAsWallpaper: true } })
  const { status, action, errorMessage } = await broadcasts.acknowledged(refused)
  assert.deepEqual([status, action, errorMessage], ['failed', 'set_wallpaper', '只支持 JPG、PNG、BMP、WebP 静态图片'])
  assert.deepEqual((await broadcasts.acknowledged(taken)).status, 'received')
  const { image } = await background()
  assert.match(image ?? '', /^data:image\/jpeg;base64,/)
  assert.notEqual(image, before)
})

test('the window is only there while Windows takes it and the class wants it', async () => {
  const room = await openClassroom({ windows: true, loggedIn: true, args: ['--show-main-window'] })
  const settings = await openSettings(room, '运行状态', '连接状态')
  const ask = (name: 'desktop-wallpaper-check' | 'desktop-wallpaper-repair') =>
    settings.evaluate((asked) => desktop.ask(asked), name) as Promise<WallpaperRuntimeStatus>
  async function whenSettled() {
    for (;;) {
      const { attaching, ok, visible, error, retryCount } = await ask('desktop-wallpaper-check')
      if (!attaching) return { ok, visible, error, retryCount }
    }
  }
  await whenShown(room)
  let refuses = true
  room.programs.answer('powershell', ({ script }) =>
    refuses && script.includes('::Attach(') ? '{"ok":false,"error":"no layer behind the icons"}' : undefined,
  )

  const before = scripts(room, 'Attach').length
  await ask('desktop-wallpaper-repair')
  for (const time of [1, 2, 3]) {
    await whenTold(room, 'Attach', before + time)
    const { ok, visible, error } = await whenSettled()
    assert.deepEqual({ ok, visible, error }, { ok: false, visible: false, error: 'no layer behind the icons' })
    await room.letPass(30_000, () => scripts(room, 'Attach').length > before + time)
  }
  assert.equal((await whenSettled()).retryCount, 2)
  assert.equal(scripts(room, 'Attach').length, before + 3)

  refuses = false
  await room.letPass(3 * 60_000)
  await whenTold(room, 'Attach', before + 4)
  assert.deepEqual(await whenSettled(), { ok: true, visible: true, error: '', retryCount: 0 })

  await settings.evaluate(() => desktop.ask('save-welcome-quote-settings', { welcomeWallpaperMode: false }))
  await room.gone('dynamic-desktop')
  await settings.evaluate(() => desktop.ask('preview-wallpaper-big-text', { bigText: { text: '保持安静' } }))
  await whenShown(room)
  await room.letPass(30_000)
  await room.gone('dynamic-desktop')
})

test('where there is no Windows, there is no wallpaper, and whoever sends a picture for it hears so', async () => {
  const { school, client, ...room } = await openClassroom({ loggedIn: true })
  await room.page('dashboard-shell')
  const sent = school.broadcasts.send({ messageType: 'image', ...MEDIA.wallpaper, setAsWallpaper: true })
  const { status, errorMessage } = await school.broadcasts.acknowledged(sent)
  assert.deepEqual([status, errorMessage], ['failed', '此功能仅支持 Windows 教室客户端'])
  assert.equal(
    (await listWindows(client.process)).find(({ page }) => page === 'dynamic-desktop'),
    undefined,
  )
})

test('a test page shows whether a window gets behind the icons at all, and the wallpaper stays away', async () => {
  const environment = { DESKTOP_WALLPAPER_TEST_MODE: 'true' }
  const room = await openClassroom({ windows: true, loggedIn: true, environment })
  await room.screen.locator('.window:not(.hidden) iframe[data-page="wallpaper-test"]').waitFor()
  await room.page('dashboard-shell')
  assert.equal(await wallpaper(room), undefined)
})
