import assert from 'node:assert/strict'
import { before, test } from 'node:test'
import type { Frame } from 'playwright-core'
import { V3NavigationConfig } from '../app/dashboard/shared/navigation-config'
import { toolsMap } from '../app/dashboard/shared/tools'
import { listOpened, listWindows, setDisplays } from '../browser-shell/control'
import { openClassroom } from './classroom'
import type { Room } from './room'

let room: Room
let shell: Frame
const complaints: string[] = []

before(async () => {
  room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  room.screen.on('console', (message) => message.type() === 'error' && complaints.push(message.text()))
  room.screen.on('pageerror', ({ message }) => complaints.push(message))
  shell = await room.page('dashboard-shell')
})

/** The page in the frame that is shown, once it is there. */
async function tool(page: string) {
  const frame = await (await shell.waitForSelector('iframe:not([inert])')).contentFrame()
  await frame?.waitForURL((url) => [`/${page}.html`, '/coming-tool.html'].some((path) => url.pathname.endsWith(path)))
  assert.ok(frame)
  return frame
}

const area = (name: string) => shell.locator('#v3-primary').getByRole('button', { name })

const speaksOfDragging = () =>
  [...document.querySelectorAll('*')]
    .filter((element) => getComputedStyle(element).getPropertyValue('-webkit-app-region') !== 'none')
    .map(({ outerHTML }) => outerHTML.slice(0, 60))

test('every entry of the navigation shows a page under its own title', async () => {
  await shell.getByText('三年级二班').waitFor()
  for (const { id, label, items } of V3NavigationConfig) {
    // A call opens a window of its own, and the settings say for themselves what they show.
    if (id === 'call' || id === 'settings') continue
    await area(label).click()
    for (const entry of items) {
      await shell.getByRole('tab', { name: entry.label, exact: true }).click()
      assert.equal(await shell.getByRole('heading', { level: 1 }).innerText(), entry.label)
      const page = await tool('tool' in entry ? (toolsMap[entry.tool] ?? '') : '')
      await page.getByText(/\S/).filter({ visible: true }).first().waitFor()
      assert.deepEqual(await page.evaluate(speaksOfDragging), [], 'Windows would take it for all of the main window')
    }
  }
  assert.deepEqual(complaints, [])
})

test('the pages of tools that were left take no memory', async () => {
  const browser = await room.screen.context().newCDPSession(room.screen)
  let documents = Number.POSITIVE_INFINITY
  // The last one may still be on its way out.
  for (let tries = 0; tries < 10 && documents >= 20; tries++) {
    await browser.send('HeapProfiler.collectGarbage')
    documents = (await browser.send('Memory.getDOMCounters')).documents
  }
  assert.ok(documents < 20, `${documents} documents`)
})

test('the arrow keys go through an area, which remembers where it was left', async () => {
  await area('班级工具').click()
  await shell.getByRole('tab', { name: '收作业' }).click()
  await shell.getByRole('tab', { name: '收作业' }).press('ArrowLeft')
  await area('教室首页').click()
  await area('班级工具').click()
  assert.equal(await shell.getByRole('tab', { selected: true }).innerText(), '班干部')
})

test('only the window’s own buttons move it, not a tool in it', async () => {
  await area('班级工具').click()
  await shell.getByRole('tab', { name: '课程表' }).click()
  const mainWindow = async () => (await listWindows(room.client.process)).find(({ page }) => page === 'dashboard-shell')
  await shell.getByRole('button', { name: '最大化主窗口' }).click()
  await shell.getByRole('button', { name: '还原主窗口' }).waitFor()
  const inTool = await tool('electronic-schedule')
  await inTool.evaluate(() => desktop.tell('dashboard-window-action', 'close'))
  await shell.getByRole('button', { name: '还原主窗口' }).click()
  await shell.getByRole('button', { name: '最大化主窗口' }).waitFor()
  assert.equal((await mainWindow())?.visible, true)
  await shell.getByRole('button', { name: '关闭主窗口' }).click()
  await room.screen.locator('iframe[data-page="dashboard-shell"]').waitFor({ state: 'hidden' })
  assert.equal((await mainWindow())?.visible, false)
})

test('another window brings the main window forward with a tool', async () => {
  await shell.evaluate(() => desktop.tell('open-seat-display'))
  await shell.getByRole('heading', { name: '座位表' }).waitFor()
  assert.equal((await listWindows(room.client.process)).find(({ page }) => page === 'dashboard-shell')?.focused, true)
})

test('a tool that is chosen again returns to its top', async () => {
  await area('班级工具').click()
  const tab = shell.getByRole('tab', { name: '班干部' })
  await tab.click()
  const page = await tool('class-cadres')
  await page.getByText('学习委员').waitFor()
  const part = page.locator('.scroll')
  await part.evaluate((scrolled) => {
    scrolled.insertAdjacentHTML('beforeend', '<p style="height: 3000px"></p>')
    scrolled.scrollTo(0, 2000)
  })
  await tab.click()
  await page.waitForFunction(() => document.querySelector('.scroll')?.scrollTop === 0)
})

test('behind an open dialog nothing is a handle of the window', async () => {
  const handles = () =>
    shell.evaluate(
      () =>
        [...document.querySelectorAll('*')].filter((part) => getComputedStyle(part).getPropertyValue('-webkit-app-region') === 'drag')
          .length,
    )
  assert.ok(await handles())
  await shell.getByRole('button', { name: '退出' }).click()
  assert.equal(await handles(), 0)
  await shell.getByRole('button', { name: '取消' }).click()
})

test('the settings show their own tabs at the foot of the window', async () => {
  await area('设置中心').click()
  const settings = await tool('settings')
  await settings.getByRole('tab', { name: '内容与提醒' }).click()
  await shell.getByRole('heading', { name: '内容与提醒' }).waitFor()
  await shell.getByRole('tab', { name: '名言警句' }).click()
  await settings.getByRole('heading', { name: '名言警句设置' }).waitFor()
})

test('the home page says when the school is out of reach, and connects again when asked', async () => {
  await area('教室首页').click()
  await shell.getByText('已连接服务器').waitFor()
  await room.school.stop()
  await shell.getByText('未连接服务器').waitFor()
  await room.school.start()
  await shell.getByRole('button', { name: '重新连接' }).click()
  await shell.getByText('已重新连接服务器。').waitFor()
})

test('a tool knows its class, and a link in it opens in the system’s browser', async () => {
  await area('班级工具').click()
  await shell.getByRole('tab', { name: '课程表' }).click()
  const timetable = await tool('electronic-schedule')
  await timetable.getByText('三年级二班').first().waitFor({ state: 'attached' })

  await timetable.evaluate(() => {
    document.body.innerHTML = '<a href="https://school.example/lesson">查看课文</a>'
  })
  await timetable.getByText('查看课文').click()
  await room.screen.getByText('在浏览器中打开').waitFor()
  assert.deepEqual(
    (await listOpened(room.client.process)).map(({ what }) => what),
    ['https://school.example/lesson'],
  )
  await timetable.getByText('查看课文').waitFor()
})

test('windows follow a screen that becomes smaller, and take their room again afterwards', async () => {
  const { process } = room.client
  const boundsOf = async (page: string) => (await listWindows(process)).find((window) => window.page === page)?.bounds
  const before = await boundsOf('dashboard-shell')
  await room.school.connected()
  room.school.broadcasts.send({ content: '请带好跳绳' })
  await room.page('banner')
  await setDisplays(process, [{ bounds: { x: 0, y: 0, width: 1366, height: 768 } }])
  const { x = 0, y = 0, width = 0, height = 0 } = (await boundsOf('dashboard-shell')) ?? {}
  assert.ok(x >= 0 && y >= 0 && x + width <= 1366 && y + height <= 768 - 40, `${[x, y, width, height]}`)
  assert.deepEqual(await boundsOf('banner'), { x: 0, y: 0, width: 1366, height: 107 })
  await setDisplays(process, [{ bounds: { x: 0, y: 0, width: 1920, height: 1080 } }])
  assert.deepEqual([await boundsOf('dashboard-shell'), (await boundsOf('banner'))?.height], [before, 150])
})
