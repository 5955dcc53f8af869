import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Frame } from 'playwright-core'
import { chinaDate } from '../app/desktop/shared/china-time'
import { setClock } from '../browser-shell/control'
import { openClassroom } from './classroom'
import { openClassTool, readUnregistered } from './main-window'

const DAY = 86_400_000

test('a violation is registered for several pupils, of a type that the class has added, and a refusal is named', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  const { school } = room
  await school.connected()
  const page: Frame = await openClassTool(room, '违纪登记')
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const submit = page.getByRole('button', { name: '提交违纪记录' })

  for (const name of ['丁诺', '苏睿']) await page.locator('.pupil', { hasText: name }).click()
  await page.getByText('已选2人：丁诺、苏睿').waitFor()
  await press('＋ 自定义')
  await press('添加并选中')
  await page.getByRole('alert').getByText('请输入自定义违纪分类名称').waitFor()
  await page.getByLabel('分类名称').fill('带违禁品')
  await press('添加并选中')
  assert.equal(await page.getByRole('button', { name: '带违禁品', exact: true }).getAttribute('aria-pressed'), 'true')
  assert.equal(await submit.isDisabled(), true)
  for (const key of ['轻微', '加 1', '7', '3']) await press(key)
  school.fail('student-violations', { status: 403, body: { success: false, message: '操作码错误' }, times: 1, about: '丁诺' })
  await submit.dblclick()
  await readUnregistered(room, '原因 操作码错误 未登记 丁诺')
  for (const key of ['7', '4']) await press(key)
  await submit.click()
  await page.getByText('违纪记录提交成功！已为1名学生记录违纪').waitFor()
  // What was sent is gone, though nobody has closed the message yet.
  assert.equal(await page.locator('[aria-pressed=true]').count(), 0)
  await press('知道了')
  assert.deepEqual(
    school.violations
      .onDesk(school.classId)
      .map(({ name, type, severity, points, operatorCode }) => [name, type, severity, points, operatorCode]),
    [
      ['丁诺', '带违禁品', '轻微', 1, '74'],
      ['苏睿', '带违禁品', '轻微', 1, '73'],
    ],
  )

  await press('管理自定义')
  await press('删除分类 带违禁品')
  await press('关闭')
  await page.getByRole('button', { name: '管理自定义' }).waitFor({ state: 'detached' })
})

test('on a PC whose date is wrong, violations and missing homework get the school’s day, or the one that somebody has chosen', async () => {
  const room = await openClassroom({ loggedIn: true, args: ['--show-main-window'] })
  const { school } = room
  await school.connected()
  const [yesterday, today] = [DAY, 0].map((ago) => chinaDate(Date.now() - ago)) as [string, string]
  await setClock(room.client.process, -30 * DAY)

  let page = await openClassTool(room, '违纪登记')
  const press = async (...names: string[]) => {
    for (const name of names) await page.getByRole('button', { name, exact: true }).click()
  }
  await page.locator('.pupil', { hasText: '丁诺' }).click()
  await press('旷课缺席', '严重', '7', '提交违纪记录', '知道了')
  assert.deepEqual(
    school.violations.onDesk(school.classId).map(({ date }) => date),
    [today],
  )

  const openForm = async () => {
    page = await openClassTool(room, '收作业')
    await page.getByRole('tab', { name: '手动收作业' }).click()
  }
  const dueDate = () => page.getByLabel('截止日期').inputValue()
  await openForm()
  assert.equal(await dueDate(), today)
  await page.getByLabel('截止日期').fill(yesterday)
  await page.locator('#pupils .pupil', { hasText: '苏睿' }).click()
  await press('英语')
  await setClock(room.client.process, 30 * DAY)
  await openClassTool(room, '座位表')
  await openForm()
  await page.getByText('已选 1 人 · 英语：苏睿').waitFor()
  assert.equal(await dueDate(), yesterday)
  await press('7', '确认以上同学未交作业', '知道了')
  const missing = school.homework.onDesk(school.classId).missing.filter(({ operatorCode }) => operatorCode === '7')
  assert.deepEqual(
    missing.map(({ name, subject, date }) => [name, subject, date]),
    [['苏睿', '英语', yesterday]],
  )
})
