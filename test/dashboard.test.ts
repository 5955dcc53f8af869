import assert from 'node:assert/strict'
import { before, test } from 'node:test'
import type { Frame } from 'playwright-core'
import { V3NavigationConfig } from '../app/dashboard/shared/navigation-config'
import { toolsMap } from '../app/dashboard/shared/tools'
import { listOpened } from '../browser-shell/control'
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

test('every entry of the navigation shows a page under its own title', async () => {
  await shell.getByText('三年级二班').waitFor()
  for (const area of V3NavigationConfig) {
    if (area.id === 'call') continue
    await shell.locator('#v3-primary').getByRole('button', { name: area.label }).click()
    for (const entry of area.items) {
      await shell.getByRole('tab', { name: entry.label, exact: true }).click()
      assert.equal(await shell.getByRole('heading', { level: 1 }).innerText(), entry.label)
      const page = await tool('tool' in entry ? toolsMap[entry.tool] : '')
      await page.getByText(/\S/).filter({ visible: true }).first().waitFor()
    }
  }
  assert.deepEqual(complaints, [])
})

test('the arrow keys go through an area, which remembers where it was left', async () => {
  const area = (name: string) => shell.locator('#v3-primary').getByRole('button', { name })
  await area('班级工具').click()
  await shell.getByRole('tab', { name: '收作业' }).click()
  await shell.getByRole('tab', { name: '收作业' }).press('ArrowLeft')
  await area('教室首页').click()
  await area('班级工具').click()
  assert.equal(await shell.getByRole('tab', { selected: true }).innerText(), '班干部')
})

test('a tool gets the login, and a link in it opens in the system’s browser', async () => {
  await shell.locator('#v3-primary').getByRole('button', { name: '班级工具' }).click()
  await shell.getByRole('tab', { name: '课程表' }).click()
  const timetable = await tool('electronic-schedule')
  await timetable.getByText('三年级二班').first().waitFor()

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
