import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import type { Frame } from 'playwright-core'
import { chooseInTray, setClock } from '../browser-shell/control'
import { openClassroom } from './classroom'
import { openClassTool, readUnregistered } from './main-window'

/** What a teacher does at the board. */
async function register(page: Frame, names: string[], status: string) {
  for (const name of names) await page.locator('.pupil', { hasText: name }).click()
  for (const key of [status, '7', '3', '提交考勤']) await page.getByRole('button', { name: key, exact: true }).click()
}

const confirm = (page: Frame) => page.getByRole('button', { name: '知道了' }).click()

test('who is late, absent or on leave is registered by touch, and seen at the desk and on record', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  const { school } = room
  await school.connected()
  // The PC's clock is a month behind, but the records must be today's.
  await setClock(room.client.process, -30 * 86_400_000)
  const page = await openClassTool(room, '考勤记录')

  await register(page, ['丁诺'], '迟到')
  await page.getByText('考勤提交成功！已为1名学生登记考勤').waitFor()
  await confirm(page)
  await page.locator('.pupil', { hasText: '丁诺' }).getByText('迟到').waitFor()

  await page.getByRole('button', { name: '按节次' }).click()
  await page.getByLabel('选择节次').selectOption({ label: '第二节 09:20–10:00' })
  await register(page, ['王一诺'], '缺席')
  await confirm(page)
  await page.getByRole('button', { name: '全天' }).click()
  await register(page, ['李沐辰'], '请假')
  await confirm(page)
  const atDesk = school.attendance.onDesk(school.classId).filter(({ operatorCode }) => operatorCode === '73')
  assert.deepEqual(
    atDesk.map(({ name, state }) => [name, state]),
    [
      ['李沐辰', 'leave'],
      ['王一诺', 'absent'],
      ['丁诺', 'late'],
    ],
  )

  await page.getByRole('tab', { name: '已记录' }).click()
  await page.getByRole('row', { name: '王一诺 缺勤 上午 第二节' }).waitFor()
  await page.getByText('共 4 条记录').waitFor()
  await page.getByRole('button', { name: '迟到', exact: true }).click()
  await page.getByText('共 1 条记录').waitFor()
  assert.equal(await page.getByRole('rowheader').innerText(), '丁诺')
  await page.getByRole('button', { name: '昨天' }).click()
  await page.getByText('所选日期和状态下暂无考勤记录').waitFor()

  await page.getByRole('button', { name: '今天' }).click()
  await page.getByText('共 1 条记录').waitFor()
  school.attendance.mark('苏睿', 'late')
  await page.getByText('有考勤更新，点击“刷新记录”查看最新内容').waitFor()
  await page.getByRole('button', { name: '刷新记录' }).click()
  await page.getByText('共 2 条记录').waitFor()
})

test('what is chosen but not sent is still there after a look at another tool, except for a code', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  await room.school.connected()
  const chosen = (page: Frame) => page.locator('.pupil[aria-pressed=true]')
  const look = async () => {
    await openClassTool(room, '座位表')
    const page = await openClassTool(room, '考勤记录')
    await page.locator('.pupil').first().waitFor()
    return { page, rollCall: page.frameLocator('#smart-frame') }
  }

  const { page, rollCall } = await look()
  for (const name of ['丁诺', '苏睿']) await page.locator('.pupil', { hasText: name }).click()
  for (const name of ['迟到', '按节次', '7']) await page.getByRole('button', { name, exact: true }).click()
  const lesson = { label: '第二节 09:20–10:00' }
  await page.getByLabel('选择节次').selectOption(lesson)
  await page.getByRole('tab', { name: '智能考勤' }).click()
  await rollCall.getByRole('button', { name: '全部出勤' }).click()
  await rollCall.locator('.pupil', { hasText: '丁诺' }).click()
  await rollCall.getByRole('button', { name: '缺勤', exact: true }).click()

  // How long choices are kept counts from when the page is left.
  await room.letPass(660_000)
  const again = await look()
  await chosen(again.page).nth(1).waitFor()
  for (const name of ['迟到', '按节次']) {
    assert.equal(await again.page.getByRole('button', { name, exact: true }).getAttribute('aria-pressed'), 'true', name)
  }
  assert.equal(await again.page.getByLabel('选择节次').locator('option:checked').textContent(), lesson.label)
  assert.deepEqual(await chosen(again.page).locator('b').allInnerTexts(), ['苏睿', '丁诺'])
  assert.equal(await again.page.getByRole('textbox', { name: '操作码' }).inputValue(), '')

  await openClassTool(room, '座位表')
  await room.letPass(600_000)
  const later = await look()
  await later.page.getByRole('tab', { name: '智能考勤' }).click()
  await later.rollCall.locator('.pupil', { hasText: '丁诺' }).getByText('缺勤').waitFor()
  await later.rollCall.locator('.pupil', { hasText: '苏睿' }).getByText('出勤').waitFor()
  assert.equal(await chosen(later.page).count(), 0)
})

test('a list is registered to its end though its page has gone and somebody quits, and the screen names whom the school refuses', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  const { school } = room
  await school.connected()
  const page = await openClassTool(room, '考勤记录')
  await page.locator('.pupil').first().waitFor()
  const names = (await page.locator('.pupil b').allTextContents()).slice(0, 20)
  school.delay('attendance/record', 3000)
  school.fail('attendance/record', { status: 409, body: { success: false, message: '班主任已登记' }, about: names[7] })
  await register(page, names, '缺席')
  await school.waitFor(() => school.received.requests.some(({ path }) => path.endsWith('attendance/record')), 'the first record')
  await chooseInTray(room.client.process, '退出程序')
  await openClassTool(room, '违纪登记')
  const back = await openClassTool(room, '考勤记录')
  await back.getByText('刚才提交的名单还在登记中，请勿重复提交').waitFor()
  await readUnregistered(room, `考勤，已登记19人 原因 班主任已登记 未登记 ${names[7]}`)
  await room.client.ended
  const absent = school.attendance.onDesk(school.classId).filter(({ state }) => state === 'absent')
  assert.deepEqual(absent.map(({ name }) => name).sort(), names.filter((_, index) => index !== 7).sort())
})

test('after a power cut in the middle of a list the class reads which pupils may not be registered', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  const { school } = room
  await school.connected()
  const page = await openClassTool(room, '考勤记录')
  await page.locator('.pupil').first().waitFor()
  const names = (await page.locator('.pupil b').allTextContents()).slice(0, 10)
  school.delay('attendance/record', 2000)
  await register(page, names, '缺席')
  const absent = () => school.attendance.onDesk(school.classId).filter(({ state }) => state === 'absent')
  await school.waitFor(() => absent().length === 6, 'the first six records')
  const folder = join(room.userData, 'registrations')
  const kept = () => readdirSync(folder).filter((name) => name.endsWith('.json'))
  while (!kept().some((name) => readFileSync(join(folder, name), 'utf8').includes('"stored":6'))) await wait(50)
  const left = names.filter((name) => !absent().some((record) => record.name === name))
  room.client.process.kill('SIGKILL')
  await room.restart()
  await readUnregistered(room, `有4名学生没有登记成功 考勤，已登记6人 先核对记录 未确认 ${left.join('、')}`)
})

test('a pupil whom the school refuses stays chosen, and without the school nobody counts as registered', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  const { school } = room
  await school.connected()
  const page = await openClassTool(room, '考勤记录')
  const chosen = () => page.locator('.pupil[aria-pressed=true] b').allTextContents()

  school.fail('attendance/record', { status: 409, body: { success: false, message: '班主任已登记' }, times: 1, about: '丁诺' })
  await register(page, ['丁诺', '苏睿'], '缺席')
  await readUnregistered(room, '考勤，已登记1人 原因 班主任已登记 未登记 丁诺')
  assert.deepEqual(await chosen(), ['丁诺'])
  assert.equal(await page.getByRole('button', { name: '缺席', exact: true }).getAttribute('aria-pressed'), 'true')

  await school.stop()
  await register(page, ['卢可馨'], '迟到')
  await readUnregistered(room, '原因 连接不上学校服务器 未登记 丁诺、卢可馨')
  assert.deepEqual((await chosen()).sort(), ['丁诺', '卢可馨'])
  await page.getByRole('tab', { name: '已记录' }).click()
  await page.getByRole('alert').getByText('连接不上学校服务器，请检查网络后重试').waitFor()

  await school.start()
  await page.getByRole('button', { name: '刷新记录' }).click()
  await page.getByRole('rowheader', { name: '苏睿' }).waitFor()
})
