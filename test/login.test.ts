import assert from 'node:assert/strict'
import { test } from 'node:test'
import { listOpened } from '../browser-shell/control'
import { openClassroom } from './classroom'
import type { Room } from './room'

/** The login window goes when the class is in. */
const loggedIn = async (room: Room) => {
  await room.school.connected()
  await room.gone('login')
}

test('a class types its pass phrase on the screen, first wrongly', async () => {
  const room = await openClassroom()
  const page = await room.page('login')
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const type = async (keys: string) => {
    for (const key of keys) await press(key)
  }

  await type('30219')
  await press('登录')
  await page.getByRole('alert').getByText(/\S/).waitFor()
  await press('⌫')
  await press('⌫')
  await type('188')
  await page.locator('#remember').check()
  await press('登录')
  await loggedIn(room)

  // The phrase that is kept logs in, but nobody can read it; the first key of another class takes its place.
  await (await room.page('dashboard-shell')).evaluate(() => desktop.tell('logout'))
  const again = await room.page('login')
  await again.locator('#pass-phrase.remembered').waitFor()
  await again.getByRole('button', { name: '显示/隐藏口令' }).click()
  assert.doesNotMatch(await again.evaluate(() => document.documentElement.outerHTML + JSON.stringify(localStorage)), /302188/)
  await again.getByRole('button', { name: '登录', exact: true }).click()
  await loggedIn(room)

  await (await room.page('dashboard-shell')).evaluate(() => desktop.tell('logout'))
  const third = await room.page('login')
  await third.locator('#pass-phrase.remembered').waitFor()
  for (const key of ['4', '0']) await third.getByRole('button', { name: key, exact: true }).click()
  assert.equal(await third.locator('#pass-phrase').inputValue(), '40')

  // A refused pass phrase is not kept: after a restart the one that works is there.
  await third.getByRole('button', { name: '登录', exact: true }).click()
  await third.getByRole('alert').getByText(/\S/).waitFor()
  await room.restart()
  const last = await room.page('login')
  await last.locator('#pass-phrase.remembered').waitFor()
  await last.getByRole('button', { name: '登录', exact: true }).click()
  await loggedIn(room)
  assert.doesNotMatch(room.log(), /302188/)
})

test('a teacher scans the code and chooses one of two classes', async () => {
  const room = await openClassroom()
  const page = await room.page('login')

  await page.getByRole('tab', { name: '扫码登录' }).click()
  await page.getByRole('button', { name: 'APP 扫码' }).click()
  await page.getByText('请使用Tavrel APP 扫描二维码').waitFor()
  await room.school.login.scan('scanned')
  await page.getByText('已扫描，请在手机上确认登录').waitFor()
  await room.school.login.scan('expired')
  await page.getByRole('button', { name: '点击刷新' }).click()
  await room.school.login.scan('success')
  await page.getByRole('group', { name: '可登录班级' }).getByRole('button', { name: '三年级二班' }).click()
  await loggedIn(room)
})

test('the web site and its policies open in the system’s browser, not in a window of the client', async () => {
  const room = await openClassroom()
  const login = await room.page('login')
  for (const name of ['访问官网', '《隐私政策》']) await login.getByRole('link', { name }).click()
  await room.screen.getByText('在浏览器中打开').first().waitFor()
  assert.deepEqual(
    (await listOpened(room.client.process)).map(({ how }) => how),
    ['openExternal', 'openExternal'],
  )
  assert.equal(await room.screen.locator('iframe[data-page]').count(), 1)
})
