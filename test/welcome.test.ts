import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaDate, chinaMoment } from '../app/desktop/shared/china-time'
import { listWindows, passTime, setClock } from '../browser-shell/control'
import { openClassroom } from './classroom'
import { openHomePage } from './main-window'

const DAY = 86_400_000

test('the home page shows the class its day and follows what the teacher changes', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  await room.school.connected()
  const home = await openHomePage(room)
  const within = (name: string) => home.locator('section').filter({ has: home.getByRole('heading', { name }) })

  await within('班级待办').getByText('交春游回执').waitFor()
  await within('今日请假学生').getByText('陈思远').waitFor()
  await home.getByText('深圳').waitFor({ state: 'attached' })
  await home.getByText('每日安全').first().waitFor()

  room.school.todos.add({ title: '带跳绳', content: '绳'.repeat(10_000) })
  await within('班级待办').getByText('带跳绳').waitFor()
  await within('班级待办').getByText('3 项').waitFor()
  room.school.attendance.mark('丁诺', 'leave')
  await within('今日请假学生').getByText('丁诺').waitFor()
  room.school.timetable.beginLesson()
  await within('今日课程').getByText('当前').waitFor()

  await room.school.stop()
  await home.getByText(/连不上学校，先看今天 \d\d:\d\d 的内容/).waitFor()
  await within('班级待办').getByText('带跳绳').waitFor()
})

test('the main window comes up in the breaks by itself and steps back for the lessons', async () => {
  const room = await openClassroom({ loggedIn: true })
  await room.restart({ mainWindowManualExpandOnlyEnabled: false, desktopStartup: { startMinimized: false } })
  await room.school.connected()
  // The day's data has come; time that passes before would end the client's wait for it.
  await (await openHomePage(room)).getByText('交春游回执').waitFor()

  const mainWindow = room.screen.locator('iframe[data-page="dashboard-shell"]')
  const tomorrow = chinaDate(Date.now() + DAY)
  // Nobody has touched the window for a minute.
  let passed = 60_000
  await passTime(room.client.process, passed)
  const until = async (clock: string) => {
    await setClock(room.client.process, chinaMoment(tomorrow, clock) - passed - Date.now())
    // The client looks at the timetable every few seconds.
    await passTime(room.client.process, 15_000)
    passed += 15_000
  }
  await until('08:50')
  await mainWindow.waitFor({ state: 'hidden' })
  await until('09:14')
  await mainWindow.waitFor({ state: 'visible' })

  // Put away in a break, the window leaves the desktop free until the next one.
  await (await room.page('dashboard-shell')).getByRole('button', { name: '关闭主窗口' }).click()
  await mainWindow.waitFor({ state: 'hidden' })
  await until('09:17')
  assert.equal((await listWindows(room.client.process)).find(({ page }) => page === 'dashboard-shell')?.visible, false)
  await until('09:40')
  await until('10:03')
  await mainWindow.waitFor({ state: 'visible' })
})
