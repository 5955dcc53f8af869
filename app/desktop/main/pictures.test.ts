import assert from 'node:assert/strict'
import { once } from 'node:events'
import { join } from 'node:path'
import { test } from 'node:test'
import { build } from 'esbuild'
import { crashPage, listWindows } from '../../../browser-shell/control'
import { openClassroom } from '../../../test/classroom'
import { createTestFolder } from '../../../test/test-folder'
import type { Outcome } from '../shared/outcome'
import { imageFormat, type PictureSize, type PictureWish } from '../shared/pictures'

/** A client that has nothing but this service, and converts what its test sends it. */
const program = `
  import { app, BrowserWindow, ipcMain, webContents } from 'electron'
  import { createChannels } from './channels'
  import { systemClock as clock } from './clock'
  import { createPageOpener } from './feature-window'
  import { createLayers } from './layers'
  import { createLoadOrder } from './load-order'
  import { createPictures } from './pictures'
  import { createAnnouncer } from './pushes'

  app.setName('tavrel')
  app.requestSingleInstanceLock()
  app.on('window-all-closed', () => {})
  app.whenReady()
  const pictures = createPictures({
    clock,
    channels: createChannels({ ipcMain, windowOf: BrowserWindow.fromWebContents }),
    announcer: createAnnouncer({ allWindows: BrowserWindow.getAllWindows, allContents: webContents.getAllWebContents }),
    openPage: createPageOpener({ clock, appFolder: process.cwd() + '/dist/app', pageFile: (name) => 'dist/app/renderer/' + name, debug: false, seesThrough: () => true, layers: createLayers(), ...createLoadOrder(clock) }),
  })
  process.on('message', async ({ convert, wish, call }) => {
    if (!convert) return
    const outcome = await pictures.convert(Buffer.from(convert, 'base64'), wish)
    process.send({ converted: call, outcome: { ...outcome, bytes: outcome.success ? Buffer.from(outcome.bytes).toString('base64') : '' } })
  })`

test('pictures are converted in a page of their own, and whatever becomes of it, each has its outcome', async (context) => {
  const main = join(createTestFolder(context), 'program.js')
  await build({
    stdin: { contents: program, resolveDir: __dirname },
    bundle: true,
    outfile: main,
    platform: 'node',
    external: ['electron'],
  })
  const room = await openClassroom({ main })
  const client = room.client.process

  let calls = 0
  async function convert(picture: Uint8Array, wish: PictureWish = { type: 'image/png' }) {
    const call = ++calls
    client.send({ convert: Buffer.from(picture).toString('base64'), wish, call })
    for (;;) {
      const [answer] = await once(client, 'message')
      if (answer.converted !== call) continue
      const outcome: Outcome<PictureSize & { bytes: string }> = answer.outcome
      return outcome.success ? { ...outcome, bytes: Buffer.from(outcome.bytes, 'base64') } : outcome.message
    }
  }
  const said = async (...asked: Parameters<typeof convert>) => {
    const outcome = await convert(...asked)
    if (typeof outcome === 'string') return outcome
    const format = imageFormat(outcome.bytes)
    assert.ok(format.success)
    assert.deepEqual([format.width, format.height], [outcome.width, outcome.height])
    return `${format.format} ${format.width} × ${format.height}`
  }

  /** 400 × 200, with nothing in it. */
  const [png, webp] = await Promise.all(
    ['image/png', 'image/webp'].map(async (type) => {
      const address = await room.screen.evaluate((type) => {
        const canvas = Object.assign(document.createElement('canvas'), { width: 400, height: 200 })
        return canvas.toDataURL(type)
      }, type)
      return Buffer.from(address.replace(/.*,/, ''), 'base64')
    }),
  )
  assert.ok(png && webp)
  const bmp = Buffer.alloc(54 + 2 * 8)
  bmp.write('BM')
  for (const [at, value] of [
    [2, bmp.length],
    [10, 54],
    [14, 40],
    [18, 2],
    [22, 2],
  ] as const)
    bmp.writeUInt32LE(value, at)
  bmp.writeUInt32LE(1 + 24 * 2 ** 16, 26)

  const bomb = Buffer.from(png)
  bomb.writeUInt32BE(30_000, 16)
  bomb.writeUInt32BE(30_000, 20)
  assert.deepEqual([await said(bomb), await said(Buffer.from('no picture'))], ['图片尺寸过大', '只支持 JPG、PNG、BMP、WebP 静态图片'])
  assert.deepEqual(await listWindows(client), [])

  const small = { type: 'image/jpeg', quality: 0.9, maxWidth: 1000, maxHeight: 50 } as const
  assert.deepEqual(await Promise.all([said(png), said(png.subarray(0, 40)), said(webp, small), said(bmp)]), [
    'png 400 × 200',
    '图片损坏或无法读取',
    'jpeg 100 × 50',
    'png 2 × 2',
  ])
  const jpeg = await convert(png, small)
  assert.ok(typeof jpeg !== 'string')
  const colour = await room.screen.evaluate(
    async (address) => {
      const image = Object.assign(new Image(), { src: address })
      await image.decode()
      const context = document.createElement('canvas').getContext('2d')
      context?.drawImage(image, 0, 0)
      return context?.getImageData(5, 5, 1, 1).data.join(' ')
    },
    `data:image/jpeg;base64,${jpeg.bytes.toString('base64')}`,
  )
  assert.equal(colour, '255 255 255 255')

  /** Has the page begin a picture that it never finishes. */
  const hang = async () => {
    const page = await room.page('picture-converter')
    await page.evaluate(() => {
      globalThis.createImageBitmap = () => {
        document.title = 'hangs'
        return new Promise(() => {})
      }
    })
    const outcomes = [said(png), said(png)]
    await page.waitForFunction(() => document.title === 'hangs')
    return outcomes
  }
  const interrupted = await hang()
  await crashPage(client, 'picture-converter')
  assert.deepEqual(await Promise.all(interrupted), ['图片处理中断，请重试', 'png 400 × 200'])

  const late = await hang()
  let ended = false
  void late[0]?.then(() => (ended = true))
  await room.letPass(60_000, () => ended)
  assert.deepEqual(await Promise.all(late), ['图片处理超时，请重试', 'png 400 × 200'])

  await room.letPass(60_000)
  await room.gone('picture-converter')
})
