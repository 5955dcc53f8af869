import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { chinaWeekday, WEEKDAYS } from '../app/desktop/shared/china-time'
import { passTime, setClock } from '../browser-shell/control'
import { fullUntidyClasses } from '../school/sample'
import { startSchool } from '../school/school'
import { openClassroom } from './classroom'
import { openClassTool, openSettings } from './main-window'
import type { Room } from './room'

const DAY = 86_400_000

const openRoom = () => openClassroom({ loggedIn: true, args: ['--show-main-window'] })

test('what the teacher changes at the desk changes on the class’s screen', async () => {
  const room = await openRoom()
  await room.school.connected()

  const timetable = await openClassTool(room, '课程表')
  await timetable.getByText('道德与法治').first().waitFor()
  room.school.timetable.change(2, '第五节', '天文观测')
  await timetable.getByRole('cell', { name: '天文观测' }).waitFor()

  const duty = await openClassTool(room, '值日生表')
  await duty.getByText('图书角').first().waitFor()
  room.school.duty.change(6, '浇花', '丁诺')
  await duty.getByRole('listitem').filter({ hasText: '丁诺浇花' }).waitFor()
})

test('without the school’s server the class still sees its day and the date of that data, and the next morning the next day', async () => {
  const room = await openRoom()
  const tools = { 课程表: '道德与法治', 值日生表: '图书角', 班干部: '学习委员' }
  for (const [label, content] of Object.entries(tools)) await (await openClassTool(room, label)).getByText(content).first().waitFor()

  await room.stop()
  await room.school.stop()
  aDayPasses(room)
  await room.restart()
  for (const [label, content] of Object.entries(tools)) {
    const page = await openClassTool(room, label)
    await page.getByText(content).first().waitFor()
    await page.getByText(/先看\d+月\d+日保存的/).waitFor()
  }

  const duty = await openClassTool(room, '值日生表')
  const today = duty.locator('[aria-current=date]')
  await today.filter({ hasText: weekday(Date.now()) }).waitFor()
  await setClock(room.client.process, DAY)
  await passTime(room.client.process, 30_000)
  await today.filter({ hasText: weekday(Date.now() + DAY) }).waitFor()

  await room.school.start()
  const timetable = await openClassTool(room, '课程表')
  await timetable.getByRole('button', { name: '立即刷新' }).click()
  await timetable.getByText(/先看/).waitFor({ state: 'hidden' })
})

test('a class with evening lessons sees its whole day on a small screen, and which pupil of two of one name is meant', async (context) => {
  const school = await startSchool({ classes: fullUntidyClasses() })
  context.after(() => school.stop())
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'], size: { width: 1366, height: 768 }, school })
  const timetable = await openClassTool(room, '课程表')
  await timetable.getByText('晚自习第四节').first().waitFor()
  const box = await timetable.locator('#timetable').evaluate((element) => [element.scrollHeight, element.clientHeight])
  assert.equal(box[0], box[1])
  // Courses that take turns are read as well as others.
  const letters = await timetable
    .locator('td b')
    .evaluateAll((all) => all.map((course) => Number.parseFloat(getComputedStyle(course).fontSize)))
  assert.ok(Math.min(...letters) > 0.75 * Math.max(...letters), `${Math.min(...letters)}`)

  const posts = await openClassTool(room, '班干部')
  await posts.getByText('王芳 1号').waitFor()
  const cadres = [{ role_name: '劳动与卫生委员（兼图书管理员）', student_name: '阿卜杜热合曼·买买提江' }]
  school.fail('class-cadres', { status: 200, body: { success: true, data: { cadres } } })
  school.push({ type: 'class.data.updated', scopes: ['class-cadres'] })
  const named = posts.locator('li b', { hasText: '阿卜杜热合曼' })
  const cut = await named.evaluate(({ scrollWidth, clientWidth, scrollHeight, clientHeight }) => [
    scrollWidth - clientWidth,
    scrollHeight - clientHeight,
  ])
  assert.deepEqual(cut, [0, 0], 'a long post leaves the name whole')

  const points = await openClassTool(room, '学生积分')
  await points.getByRole('tab', { name: '积分统计' }).click()
  for (const name of ['王芳 1号', '王芳 7号', '王芳（大）']) await points.getByRole('rowheader', { name, exact: true }).waitFor()

  school.duty.change(chinaWeekday(Date.now()), '扫地', '王芳')
  await (await openClassTool(room, '值日生表')).locator('[aria-current=date]').getByText('王芳 1号').waitFor()
  await (await openSettings(room, '考勤与卫生', '卫生计划')).getByRole('button', { name: '预览早间卫生弹窗' }).click()
  await (await room.page('hygiene-confirmation')).getByText('王芳 1号').waitFor()
  school.rewards.celebrate('王芳', 2)
  await (await room.page('student-points-reward')).getByRole('heading', { name: '王芳 1号' }).waitFor()
})

const weekday = (at: number) => `${WEEKDAYS[chinaWeekday(at) - 1]} 今天`

/** Makes the class data on the PC's disk a day older. */
function aDayPasses({ userData }: Room) {
  const path = join(userData, 'class-data.json')
  const age = (key: string, value: unknown) => (key === 'at' ? Number(value) - DAY : value)
  writeFileSync(path, JSON.stringify(JSON.parse(readFileSync(path, 'utf8'), age)))
}
