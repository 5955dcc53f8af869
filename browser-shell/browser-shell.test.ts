import assert from 'node:assert/strict'
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { request } from 'node:http'
import { join, resolve } from 'node:path'
import { afterEach, before, test } from 'node:test'
import type * as Electron from 'electron'
import { startClient } from '../scripts/client-process'
import { openClassroom } from '../test/classroom'
import type { Room } from '../test/room'
import {
  answerFileDialog,
  chooseInTray,
  clickTray,
  crashPage,
  listOpened,
  listWindows,
  passTime,
  readTray,
  sendPowerEvent,
  sendWindowMessage,
  setClock,
  setDisplays,
  takeKeyboard,
} from './control'

const main = 'browser-shell/fixtures/program.js'
const pages = { outer: resolve('browser-shell/fixtures/outer.html'), inner: resolve('browser-shell/fixtures/inner.html') }
const preload = resolve('dist/app/preload/channels.js')

/** Where code in the main process leaves what it heard. */
declare let heard: unknown[]

let room: Room
before(async () => {
  room = await openClassroom({ main })
})
afterEach(async () => {
  if (room.client.process.connected)
    await run(({ BrowserWindow }) => BrowserWindow.getAllWindows().forEach((window) => void window.destroy()))
})

let calls = 0
/** Runs code in the program's main process, which sees none of this file. */
async function run<Value, Argument = undefined>(
  code: (electron: typeof Electron, argument: Argument) => Value | Promise<Value>,
  argument?: Argument,
): Promise<Value> {
  const client: ChildProcess = room.client.process
  const call = ++calls
  client.send({ run: String(code), argument, call })
  for (;;) {
    const [answer] = await once(client, 'message')
    if (answer.ran !== call) continue
    if (answer.failure) throw new Error(answer.failure)
    return answer.value
  }
}

/** Opens a window and waits for its page. The main process knows the window as `opened` from then on. */
async function open(page: keyof typeof pages, options: Electron.BrowserWindowConstructorOptions = {}) {
  const given = { options: { ...options, webPreferences: { preload, nodeIntegrationInSubFrames: true } }, file: pages[page] }
  await run(async ({ BrowserWindow }, { options, file }) => {
    const window = new BrowserWindow(options)
    Object.assign(globalThis, { heard: [], opened: window })
    await window.loadFile(file, { query: { from: 'test' } })
  }, given)
  return room.page(page)
}
declare const opened: Electron.BrowserWindow
declare const child: Electron.BrowserWindow

/** Waits until something was heard, and returns all of it. */
const firstHeard = () =>
  run(async () => {
    while (!heard.length) await new Promise((resolve) => setTimeout(resolve, 10))
    return heard
  })

test('a page and the frames in it ask, tell and hear, each under its own file address', async () => {
  const outer = await open('outer')
  await run(({ ipcMain }) => {
    ipcMain.handle('who', ({ senderFrame, sender }, said) => [senderFrame.url.replace(/.*\//, ''), senderFrame === sender.mainFrame, said])
    ipcMain.handle('fail', () => {
      throw new Error('没有这个班级')
    })
    ipcMain.on('say', ({ senderFrame }, said) => {
      heard.push(said)
      senderFrame.send('reply', said)
    })
  })
  const said = { text: '三年级二班', at: new Date(5), bytes: new Uint8Array([1, 255]), none: [undefined] }
  const ask = () => desktop.ask('who', { text: '三年级二班', at: new Date(5), bytes: new Uint8Array([1, 255]), none: [undefined] })
  assert.deepEqual(await outer.evaluate(ask), ['outer.html?from=test', true, said])
  const [inner] = outer.childFrames()
  assert.deepEqual(await inner?.evaluate(ask), ['inner.html', false, said])
  assert.equal(
    await inner?.evaluate(() => desktop.ask('fail').catch(({ message }) => message)),
    "Error invoking remote method 'fail': Error: 没有这个班级",
  )

  // A thousand messages go there and back, in order, to the frame that sent them and to no other.
  await outer.evaluate(() => desktop.listen('reply', () => document.body.append('wrong frame')))
  const echoed = await inner?.evaluate(async () => {
    const replies: unknown[] = []
    await new Promise<void>((done) => {
      desktop.listen('reply', (news) => replies.push(news) === 1000 && done())
      for (let count = 0; count < 1000; count++) desktop.tell('say', count)
    })
    return replies
  })
  assert.deepEqual(echoed, [...Array(1000).keys()])
  assert.doesNotMatch((await outer.textContent('body')) ?? '', /wrong/)
})

test('what a page says as it leaves comes under its last address, before the next one is there', async () => {
  const outer = await open('outer')
  await run(({ ipcMain }) => {
    const note = (said: string, address: string) => heard.push(`${said} ${address.replace(/.*\//, '')}`)
    ipcMain.on('farewell', ({ senderFrame }) => note('farewell', senderFrame.url))
    opened.webContents.on('did-frame-navigate', (_event, address) => note('there', address))
  })
  await outer.childFrames()[0]?.evaluate(() => {
    addEventListener('pagehide', () => desktop.tell('farewell'))
    location.replace('inner.html?second')
  })
  const said = await run(async () => {
    while (heard.length < 2) await new Promise((resolve) => setTimeout(resolve, 10))
    return heard
  })
  assert.deepEqual(said, ['farewell inner.html', 'there inner.html?second'])
})

test('scripts run in a page under its strict policy; what fails there fails here', async () => {
  const outer = await open('outer')
  assert.equal(await run(() => opened.webContents.executeJavaScript('Promise.resolve(document.title)')), 'Outer')
  await assert.rejects(
    run(() => opened.webContents.executeJavaScript('missing()')),
    /missing is not defined/,
  )
  await run(() => opened.webContents.setZoomFactor(2))
  await outer.waitForFunction(() => innerWidth === 400)
  // The browser would keep the zoom for this page.
  await run(() => opened.webContents.setZoomFactor(1))
  await assert.rejects(
    run(() => opened.loadFile('/nowhere/missing.html')),
    /ERR_FILE_NOT_FOUND/,
  )
})

test('a page laid over a window moves to another window without being loaded anew, and outlives both', async () => {
  await open('outer', { x: 100, y: 100, width: 600, height: 400, frame: false })
  const area = { x: 50, y: 40, width: 300, height: 200 }
  await run(
    async ({ BrowserView, BrowserWindow }, { preload, file, area }) => {
      const view = new BrowserView({ webPreferences: { preload, backgroundThrottling: false } })
      const other = new BrowserWindow({ x: 800, y: 100, width: 400, height: 300, frame: false })
      Object.assign(globalThis, { view, other })
      view.setBounds(area)
      view.setAutoResize({ width: true, height: true })
      await view.webContents.loadFile(file)
    },
    { preload, file: pages.inner, area },
  )
  const laid = room.screen.locator('iframe[data-page="inner"]').last()
  const place = async () => Object.values((await laid.boundingBox()) ?? {})
  const owner = () => run(({ BrowserWindow }) => BrowserWindow.fromWebContents(view.webContents)?.id ?? 0)
  assert.deepEqual([await laid.isVisible(), await owner()], [false, 0])

  await run(() => opened.addBrowserView(view))
  await laid.waitFor()
  assert.deepEqual(await place(), [150, 140, 300, 200])
  const frame = await (await laid.elementHandle())?.contentFrame()
  await frame?.evaluate(() => Object.assign(window, { remembered: true }))
  await run(() => opened.setBounds({ x: 120, width: 700 }))
  assert.deepEqual(await place(), [170, 140, 400, 200])
  await laid.click()
  assert.equal(await run(() => opened.isFocused()), true)

  await run(() => other.addBrowserView(view))
  assert.deepEqual([await place(), await frame?.evaluate(() => 'remembered' in window)], [[850, 140, 400, 200], true])
  await run(() => other.destroy())
  // What a window shows outlives it by a moment.
  await laid.waitFor({ state: 'hidden' })
  assert.equal(await owner(), 0)

  // Nothing closes such a page, so one that has crashed is loaded again where it was.
  await crashPage(room.client.process, 'inner')
  await run((_electron, file) => view.webContents.loadFile(file), pages.inner)
  await run(() => opened.addBrowserView(view))
  await laid.waitFor()
  // The view stays open during the tests that follow, so it must not be taken for their page `inner`.
  await run(() => view.webContents.loadURL('data:text/html,'))
})
declare const view: Electron.BrowserView
declare const other: Electron.BrowserWindow

test('a hidden window keeps its full size, and its page hears that it was hidden', async () => {
  const outer = await open('outer', { show: false, width: 700, height: 500, frame: false })
  const state = () => outer.evaluate(() => [innerWidth, innerHeight, document.visibilityState, window.parent === window])
  assert.deepEqual(await state(), [700, 500, 'visible', true])
  await outer.evaluate(() => document.addEventListener('visibilitychange', () => document.body.append(document.visibilityState)))
  await run(() => {
    opened.show()
    opened.hide()
  })
  await outer.getByText('hidden').waitFor({ state: 'attached' })
  assert.deepEqual(await state(), [700, 500, 'hidden', true])
  assert.equal(await room.screen.locator('iframe[data-page=outer]').isVisible(), false)
})

test('a window is ready to be shown once its page has drawn, which a hidden one does later', async () => {
  const isReady = async (show: 'shown' | 'new' | 'hidden') => {
    await run(
      async ({ BrowserWindow }, { show, file }) => {
        const window = new BrowserWindow({ show: show === 'shown' })
        Object.assign(globalThis, { heard: [], opened: window })
        window.once('ready-to-show', () => heard.push(window.isVisible()))
        if (show === 'hidden') window.hide()
        await window.loadFile(file)
      },
      { show, file: pages.inner },
    )
    await (await room.page('inner')).evaluate(() => new Promise((resolve) => setTimeout(resolve, 200)))
    if (show === 'hidden') assert.deepEqual(await run(() => heard), [])
    if (show === 'hidden') await run(() => opened.show())
    const [wasVisible] = await firstHeard()
    await run(() => opened.destroy())
    await room.gone('inner')
    return wasVisible
  }
  assert.deepEqual([await isReady('shown'), await isReady('new'), await isReady('hidden')], [true, false, true])
})

test('closing asks the program, then the page; destroying asks nobody', async () => {
  const outer = await open('outer')
  await run(({ ipcMain }) => {
    ipcMain.removeAllListeners('say')
    ipcMain.on('say', (_event, said) => heard.push(said))
    opened.once('close', (event) => {
      heard.push('kept by the program')
      event.preventDefault()
    })
    opened.on('closed', () => heard.push('closed'))
  })
  await outer.evaluate(() => {
    let asked = 0
    addEventListener('beforeunload', (event) => {
      desktop.tell('say', 'beforeunload')
      if (asked++ === 0) event.preventDefault()
    })
    addEventListener('unload', () => desktop.tell('say', 'unload'))
  })
  // The program refuses the first time, the page the second time.
  await run(async () => {
    while (!heard.includes('closed')) {
      opened.close()
      await new Promise((resolve) => setTimeout(resolve, 10))
    }
  })
  assert.deepEqual(await run(() => heard), ['kept by the program', 'beforeunload', 'beforeunload', 'unload', 'closed'])

  await (await open('outer')).evaluate(() => addEventListener('unload', () => desktop.tell('say', 'unload')))
  const failure = await run(() => {
    opened.destroy()
    try {
      opened.show()
    } catch (error) {
      return String(error)
    }
  })
  assert.match(failure ?? '', /Object has been destroyed/)
  assert.deepEqual(await run(() => heard), [])
})

test('a page that has loaded counts as loading until `did-stop-loading`, and outlives its window by a moment', async () => {
  await open('outer')
  const said = await run(async ({ app }) => {
    const { webContents } = opened
    const note = (name: string) => heard.push(`${name} ${webContents.isLoadingMainFrame()}`)
    webContents.on('did-finish-load', () => note('finished'))
    const stopped = new Promise<void>((resolve) => void webContents.once('did-stop-loading', resolve))
    opened.reload()
    await stopped
    note('stopped')
    opened.on('closed', () => heard.push(`closed ${webContents.isDestroyed()}`))
    app.once('window-all-closed', () => heard.push('all closed'))
    webContents.once('destroyed', () => heard.push('destroyed'))
    opened.destroy()
    heard.push('after')
    while (heard.at(-1) !== 'destroyed') await new Promise((resolve) => setTimeout(resolve, 10))
    return heard
  })
  assert.deepEqual(said, ['finished true', 'stopped false', 'closed false', 'all closed', 'after', 'destroyed'])

  // The program is not asked when a page closes its own window.
  const inner = await open('inner')
  await run(() => {
    opened.on('close', (event) => event.preventDefault())
    opened.on('closed', () => heard.push('closed'))
  })
  await inner.evaluate(() => window.close())
  assert.deepEqual(await firstHeard(), ['closed'])
})

test('windows are stacked by level, then by which came last; a page is used through a window that lets clicks pass', async () => {
  const shown = { x: 200, y: 200, width: 400, height: 300, frame: false }
  await open('outer', shown)
  await run(() => opened.setAlwaysOnTop(true, 'screen-saver'))
  await open('inner', shown)
  const topmost = () => room.screen.evaluate(() => (document.elementFromPoint(400, 350) as HTMLElement).dataset.page)
  assert.equal(await topmost(), 'outer')
  assert.deepEqual(
    (await listWindows(room.client.process)).map(({ page, focused, alwaysOnTop }) => [page, focused, alwaysOnTop]),
    [
      ['outer', false, true],
      ['inner', true, false],
    ],
  )
  await run(({ BrowserWindow }) => {
    const lower = BrowserWindow.getAllWindows()[0]
    lower?.setIgnoreMouseEvents(true, { forward: true })
  })
  const outer = await room.page('outer')
  await outer.evaluate(() => addEventListener('mousemove', ({ screenX, screenY }) => (document.title = `${screenX} ${screenY}`)))
  await room.screen.locator('.window.passed').waitFor()
  await room.screen.mouse.move(410, 360)
  await outer.waitForFunction(() => document.title === '410 360')
  assert.equal(await topmost(), 'inner')

  // The page hears of moves, and never that the mouse has left it.
  await outer.evaluate(() => {
    document.title = ''
    document.documentElement.addEventListener('pointerleave', () => (document.title = 'left'))
  })
  await room.screen.mouse.move(1000, 900)
  await room.screen.mouse.move(420, 370)
  await outer.waitForFunction(() => document.title !== '')
  assert.equal(await outer.title(), '420 370')
})

test("a window on top at Electron's usual level lies below a full screen, and `moveTop` needs the keyboard", async () => {
  const place = { x: 200, y: 200, width: 400, height: 300, frame: false }
  const topmost = () => room.screen.evaluate(() => (document.elementFromPoint(400, 350) as HTMLElement).dataset.page)
  const isOnTop = () => run(() => opened.isAlwaysOnTop())
  await open('outer', { fullscreen: true, frame: false })
  await open('inner', { ...place, alwaysOnTop: true })
  assert.deepEqual([await topmost(), await isOnTop()], ['outer', false])
  await run(() => opened.setAlwaysOnTop(true, 'normal'))
  assert.deepEqual([await topmost(), await isOnTop()], ['inner', true])

  // Another program has the keyboard.
  await run(({ BrowserWindow }) => BrowserWindow.getAllWindows()[0]?.setAlwaysOnTop(true, 'screen-saver'))
  await takeKeyboard(room.client.process)
  await run(() => {
    opened.moveTop()
    opened.focus()
  })
  assert.deepEqual([await topmost(), await run(() => opened.isFocused())], ['outer', false])
  await run(() => opened.setAlwaysOnTop(true, 'normal'))
  assert.equal(await topmost(), 'inner')
})

test('a drag area moves its window, and a control in it does not', async () => {
  const inner = await open('inner', { x: 100, y: 100, width: 400, height: 300, frame: false })
  await inner.evaluate(() => {
    document.body.innerHTML =
      '<header style="-webkit-app-region: drag; height: 100px"><button style="-webkit-app-region: no-drag">x</button></header>'
  })
  const { mouse } = room.screen
  const drag = async (x: number, y: number) => {
    await mouse.move(x, y)
    await mouse.down()
    await mouse.move(x + 30, y + 10)
    await mouse.move(x + 60, y + 20)
    await mouse.up()
    // The answer comes after all that the screen has said of the window.
    await inner.evaluate(() => desktop.ask('nothing').catch(() => {}))
    return run(() => opened.getBounds())
  }
  assert.deepEqual(await drag(300, 150), { x: 160, y: 120, width: 400, height: 300 })
  assert.deepEqual(await drag(176, 138), { x: 160, y: 120, width: 400, height: 300 })

  // What a framed page says of dragging holds for the whole window, on Windows.
  await inner.evaluate(async () => {
    const frame = document.createElement('iframe')
    frame.src = 'inner.html'
    document.body.append(frame)
    await new Promise((resolve) => frame.addEventListener('load', resolve))
    frame.contentDocument?.body.insertAdjacentHTML('beforeend', '<button style="-webkit-app-region: no-drag">y</button>')
  })
  assert.deepEqual(await drag(300, 150), { x: 160, y: 120, width: 400, height: 300 })
})

test('a frame whose `contentWindow` is read before its first page has come has no bridge in that page, as in Electron', async () => {
  const inner = await open('inner')
  const hasBridge = (how: 'early' | 'in time' | 'after it stood empty') =>
    inner.evaluate(async (how) => {
      const frame = document.createElement('iframe')
      if (how !== 'after it stood empty') frame.src = 'inner.html'
      document.body.append(frame)
      if (how !== 'in time') frame.contentWindow?.focus()
      if (how === 'after it stood empty') frame.contentWindow?.location.replace('inner.html')
      await new Promise((resolve) => frame.addEventListener('load', resolve))
      return 'desktop' in (frame.contentWindow ?? {})
    }, how)
  assert.deepEqual([await hasBridge('early'), await hasBridge('in time'), await hasBridge('after it stood empty')], [false, true, true])
})

test('a page leads elsewhere only through the program', async () => {
  const inner = await open('inner')
  await run(() => {
    opened.webContents.setWindowOpenHandler(({ url }) => {
      heard.push(url)
      return { action: url === 'about:blank' ? 'allow' : 'deny' }
    })
    opened.webContents.on('will-navigate', (event, url) => {
      heard.push(url)
      event.preventDefault()
    })
    opened.webContents.on('before-input-event', (event, { key }) => key === 'x' && event.preventDefault())
  })
  // What the opener writes into its empty window at once stays there.
  await inner.evaluate(() => {
    document.body.innerHTML =
      '<a href="https://school.example/new" target="_blank">new</a> <a href="https://school.example/">there</a> <input>'
    window.open('', '', 'width=300,height=200')?.document.write('<p>大图</p>')
  })
  await (await room.page('blank')).getByText('大图').waitFor()
  await inner.getByText('new').click()
  await inner.getByText('there').click()
  await inner.locator('input').pressSequentially('axb')
  assert.equal(await inner.locator('input').inputValue(), 'ab')
  assert.deepEqual(await run(() => heard), ['about:blank', 'https://school.example/new', 'https://school.example/'])
})

test('a page fills the screen only after somebody has pressed there, or for a script that runs as if somebody had', async () => {
  // Whatever a test does in a page counts as a press, so the program asks by itself.
  const answers = await run(async ({ BrowserWindow }, file) => {
    const window = new BrowserWindow()
    await window.loadFile(file)
    const fill = "document.body.requestFullscreen().then(() => 'full', ({ message }) => message)"
    return [await window.webContents.executeJavaScript(fill), await window.webContents.executeJavaScript(fill, true)]
  }, pages.outer)
  assert.deepEqual(answers, ['Permissions check failed', 'full'])
})

test('an element in a tool that wants the full screen fills its window, and the window the screen', async () => {
  const outer = await open('outer', { width: 600, height: 400 })
  const [inner] = outer.childFrames()
  const size = () => inner?.evaluate(() => [document.querySelector('main')?.clientWidth, document.querySelector('main')?.clientHeight])
  const before = await size()
  await inner?.evaluate(() => document.querySelector('main')?.requestFullscreen())
  await inner?.waitForFunction(() => innerWidth === 1920 && innerHeight === 1080)
  assert.deepEqual(await size(), [1920, 1080])
  assert.equal(await run(() => opened.isFullScreen()), true)
  await inner?.evaluate(() => document.exitFullscreen())
  await inner?.waitForFunction(() => innerWidth < 600)
  assert.deepEqual(await size(), before)
})

test('a window tells of a full screen before it changes, and of each showing and hiding', async () => {
  await open('outer', { x: 10, y: 10, width: 600, height: 400 })
  const said = await run(() => {
    for (const name of ['enter-full-screen', 'leave-full-screen', 'show', 'hide'] as const)
      opened.on(name as 'show', () => heard.push(`${name} ${opened.isFullScreen()}`))
    opened.setFullScreen(true)
    opened.setKiosk(true)
    opened.show()
    opened.hide()
    opened.hide()
    opened.setFullScreen(false)
    const hasComeUp = opened.isVisible()
    opened.hide()
    opened.moveTop()
    return [...heard, hasComeUp, opened.isVisible()]
  })
  assert.deepEqual(said, [
    ...['enter-full-screen false', 'enter-full-screen true', 'show true', 'hide true', 'hide true', 'leave-full-screen true'],
    ...['hide false', true, true],
  ])
  // A window that is not resizable keeps the size that it was given last.
  const size = await run(() => {
    opened.setFullScreen(true)
    opened.setResizable(false)
    opened.setFullScreen(false)
    return opened.getSize()
  })
  assert.deepEqual(size, [1920, 1080])
})

test('a modal window has to be closed before its parent is used', async () => {
  const outer = await open('outer', { x: 0, y: 0, width: 800, height: 600 })
  await outer.evaluate(() => addEventListener('click', () => (document.title = 'used')))
  await run(({ BrowserWindow }) => {
    const child = new BrowserWindow({ x: 300, y: 300, width: 100, height: 100, parent: opened, modal: true })
    child.on('focus', () => heard.push('child'))
    opened.on('focus', () => heard.push('parent'))
    opened.focus()
    Object.assign(globalThis, { heard: [], child })
  })
  await room.screen.locator('.window.blocked').waitFor()
  await room.screen.mouse.click(600, 500)
  assert.deepEqual([await firstHeard(), await outer.title()], [['child'], 'Outer'])
  await run(() => child.destroy())
  await outer.locator('body').click()
  assert.equal(await outer.title(), 'used')
})

test('dialogs stand over their window and give the answer chosen', async () => {
  await open('outer')
  const asked = run(({ dialog }) => dialog.showMessageBox(opened, { message: '要退出吗？', buttons: ['确定', '取消'], cancelId: 1 }))
  await room.screen.getByRole('alertdialog').getByRole('button', { name: '取消' }).click()
  assert.equal((await asked).response, 1)

  const file = join(room.userData, 'homework.txt')
  const chosen = run(({ dialog }) => dialog.showOpenDialog(opened, { title: '选择文件' }))
  await room.screen.getByRole('dialog', { name: '选择文件' }).waitFor()
  await answerFileDialog(room.client.process, [file])
  assert.deepEqual(await chosen, { canceled: false, filePaths: [file] })
})

test('the PC around the program: displays, power, tray, other programs, a page that crashes', async () => {
  const client = room.client.process
  await open('outer')
  await run(({ screen, powerMonitor, Tray, Menu, shell }, icon) => {
    screen.on('display-added', (_event, { bounds }) => heard.push(`display at ${bounds.x}`))
    powerMonitor.on('suspend', () => heard.push('suspend'))
    opened.webContents.on('render-process-gone', (_event, { reason }) => heard.push(reason))
    const tray = new Tray(icon)
    tray.setToolTip('Tavrel')
    tray.on('click', () => heard.push('tray'))
    tray.setContextMenu(Menu.buildFromTemplate([{ type: 'separator' }, { label: '退出程序', click: () => heard.push('menu') }]))
    return shell.openExternal('https://school.example/')
  }, resolve('app/assets/logo-rounded.png'))
  const bounds = { x: 0, y: 0, width: 1920, height: 1080 }
  await setDisplays(client, [{ bounds }, { bounds: { ...bounds, x: -1920 } }])
  await sendPowerEvent(client, 'suspend')
  await clickTray(client, 'click')
  await chooseInTray(client, '退出程序')
  await crashPage(client, 'outer')
  assert.deepEqual(await run(() => heard), ['display at -1920', 'suspend', 'tray', 'menu', 'crashed'])
  await assert.rejects(
    run(() => opened.webContents.mainFrame.framesInSubtree.length),
    /Render frame was disposed/,
  )
  assert.equal((await readTray(client))[0]?.tooltip, 'Tavrel')
  assert.deepEqual(await listOpened(client), [{ how: 'openExternal', what: 'https://school.example/' }])
  await setDisplays(client, [{ bounds }])
})

test("Windows' side of a window: its handle, its messages, links, and what starts with the PC", async () => {
  await open('inner')
  const link = join(room.userData, 'Tavrel.lnk')
  const said = await run(({ app, shell }, path) => {
    opened.hookWindowMessage(0x1a, (wParam, lParam) => heard.push([wParam.readUInt32LE(), lParam.readUInt32LE()]))
    const link = { target: '/tavrel', args: '--tvr-unattended-startup' }
    const written = [shell.writeShortcutLink(path, 'update', link), shell.writeShortcutLink(path, link)]
    app.setLoginItemSettings({ openAtLogin: true, path: '/tavrel', args: ['--quiet'] })
    const atLogin = (args?: string[]) => app.getLoginItemSettings({ path: '/tavrel', args }).openAtLogin
    return [opened.getNativeWindowHandle().length, written, shell.readShortcutLink(path), atLogin(), atLogin(['--quiet'])]
  }, link)
  assert.deepEqual(said, [8, [false, true], { target: '/tavrel', args: '--tvr-unattended-startup' }, false, true])
  await sendWindowMessage(room.client.process, 'inner', 0x1a, 5, 7)
  assert.deepEqual(await run(() => heard), [[5, 7]])
})

test('the PC’s clock is set back for the program and its pages, and timers do not care', async () => {
  const inner = await open('inner')
  const client = room.client.process
  const hour = 3_600_000
  await run(() => void setTimeout(() => heard.push('due'), 60_000))
  const year = () => Promise.all([run(() => new Date().getFullYear()), inner.evaluate(() => new Date().getFullYear())])
  const thisYear = new Date().getFullYear()
  await setClock(client, -366 * 24 * hour)
  assert.deepEqual(await year(), [thisYear - 1, thisYear - 1])
  await passTime(client, 59_000)
  assert.deepEqual(await run(() => heard), [])
  await passTime(client, 1000)
  assert.deepEqual(await run(() => heard), ['due'])
  await setClock(client, 0)
  assert.equal((await year())[0], thisYear)
})

test('a page gets the picture of the screen when the program lets it', async () => {
  const inner = await open('inner')
  const capture = () =>
    inner.evaluate(async () => {
      const stream = await navigator.mediaDevices.getDisplayMedia({ video: true })
      const [track] = stream.getVideoTracks()
      track?.stop()
      return track?.kind
    })
  await assert.rejects(capture(), /Not supported/)
  await run(({ session, desktopCapturer }) =>
    session.defaultSession.setDisplayMediaRequestHandler((_request, answer) => {
      void desktopCapturer.getSources({ types: ['screen'] }).then(([video]) => answer({ video }))
    }),
  )
  assert.equal(await capture(), 'video')
})

test('what the shell does not have fails with its name', async () => {
  await open('inner')
  await assert.rejects(
    run(() => opened.setProgressBar(1)),
    /browser-shell has no BrowserWindow\.setProgressBar/,
  )
  await assert.rejects(
    run(({ autoUpdater }) => autoUpdater.checkForUpdates()),
    /browser-shell has no electron\.autoUpdater/,
  )
  await assert.rejects(
    run(() => void opened.on('unresponsive', () => {})),
    /browser-shell has no event unresponsive of BrowserWindow/,
  )
})

test('a window that one sees through has a size that nobody can change', async () => {
  const seeThrough = { show: false, frame: false, transparent: true }
  await assert.rejects(
    run(({ BrowserWindow }, options) => void new BrowserWindow(options), seeThrough),
    /resizable: false/,
  )
  const size = await run(
    ({ BrowserWindow }, options) => {
      const window = new BrowserWindow(options)
      window.setSize(300, 200)
      return window.getSize()
    },
    { ...seeThrough, resizable: false },
  )
  assert.deepEqual(size, [300, 200])
})

test('a second start hands its command line over and ends', async () => {
  await run(({ app }) => {
    Object.assign(globalThis, { heard: [] })
    app.on('second-instance', (_event, commandLine) => heard.push(commandLine.slice(2)))
  })
  const second = startClient({ main, args: ['--show-main-window'], environment: { XDG_CONFIG_HOME: join(room.userData, '..') } })
  assert.equal(await second.ended, 0)
  assert.deepEqual(await firstHeard(), [['--show-main-window']])
})

test('when many starts come at once, after a power cut, one of them runs', async () => {
  const home = join(room.userData, 'other')
  const start = () => startClient({ main, environment: { XDG_CONFIG_HOME: home, SCREEN_PORT: '0' } })
  const first = start()
  await first.screen
  first.process.kill('SIGKILL')
  await first.ended
  const starts = Array.from({ length: 6 }, start)
  const shown = await Promise.allSettled(starts.map(({ screen }) => screen))
  assert.equal(shown.filter(({ status }) => status === 'fulfilled').length, 1)
  await Promise.all(starts.map(({ stop }) => stop()))
})

test('only the classroom screen itself is let in, and only to files that were handed out', async () => {
  await open('inner')
  const { host, port } = new URL(room.screen.url())
  const [cookie] = await room.screen.context().cookies()
  const own = { host, cookie: `${cookie?.name}=${cookie?.value}` }
  const status = (path: string, headers: Record<string, string>) =>
    new Promise((resolve, reject) =>
      request({ host: '127.0.0.1', port, path, headers }, (response) => resolve(response.resume().statusCode))
        .on('error', reject)
        .end(),
    )
  const page = `/files${pages.inner}`
  const socket = {
    connection: 'upgrade',
    upgrade: 'websocket',
    'sec-websocket-version': '13',
    'sec-websocket-key': 'AAAAAAAAAAAAAAAAAAAAAA==',
  }
  const attempts: [string, Record<string, string>, number][] = [
    [page, own, 200],
    [page, { host }, 403],
    [page, { ...own, host: `localhost:${port}` }, 403],
    [page, { ...own, origin: 'https://evil.example' }, 403],
    ['/?token=wrong', { host }, 403],
    ['/files/etc/passwd', own, 403],
    ['//', { host }, 403],
    ['/', { ...own, ...socket }, 403],
    ['/', { ...own, ...socket, origin: 'https://evil.example' }, 403],
  ]
  for (const [path, headers, expected] of attempts)
    assert.equal(await status(path, headers), expected, `${path} ${JSON.stringify(headers)}`)
})

test('windows come back on a screen that is loaded anew, and an open screen finds a restarted program', async () => {
  await open('inner')
  await run(() => {
    opened.webContents.on('did-finish-load', () => heard.push(opened.webContents.getURL().replace(/.*#/, '')))
    return opened.loadURL(`${opened.webContents.getURL()}#part`)
  })
  await room.screen.reload()
  await (await room.page('inner')).getByText('Inner').waitFor()
  const loads = await run(async () => {
    if (heard.length < 2) await new Promise<void>((resolve) => void opened.webContents.once('did-finish-load', resolve))
    return heard
  })
  assert.deepEqual(loads, ['part', 'part'])

  const { port } = new URL(room.screen.url())
  await room.client.stop()
  await room.screen.getByText('客户端未运行').waitFor()
  const again = startClient({ main, environment: { XDG_CONFIG_HOME: join(room.userData, '..'), SCREEN_PORT: port } })
  await again.screen
  await room.screen.getByText('客户端未运行').waitFor({ state: 'hidden' })
  await again.stop()
})

test('a program that is told to end while its screen comes up ends, and in good order when it is told twice', async () => {
  room = await openClassroom({ main })
  await open('inner')
  // The screen has connected, and has not sent its `hello` yet.
  await room.screen.addInitScript(() => {
    const { send } = WebSocket.prototype
    WebSocket.prototype.send = () => {
      WebSocket.prototype.send = send
      document.title = 'connected'
    }
  })
  await room.screen.reload()
  await room.screen.waitForFunction(() => document.title === 'connected')
  for (let times = 0; times < 2; times++) room.client.process.kill('SIGTERM')
  assert.equal(await room.client.ended, 0)
})
