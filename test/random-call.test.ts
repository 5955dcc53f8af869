import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { chooseInTray, listWindows } from '../browser-shell/control'
import { openClassroom } from './classroom'

test('the tray calls pupils and a group, nobody twice, until the popup is closed or the class leaves', async () => {
  const room = await openClassroom({ loggedIn: true })
  const kept = join(room.userData, 'class-data.json')
  while (!existsSync(kept) || !readFileSync(kept, 'utf8').includes('"studentGroups"')) await wait(100)
  const client = room.client.process
  const choose = () => chooseInTray(client, '随机点名')
  const popups = async () => (await listWindows(client)).filter(({ page }) => page === 'tray-random-call')

  await Promise.all([choose(), choose()])
  const popup = await room.page('tray-random-call')
  const names = popup.getByRole('listitem')
  await popup.getByText('本轮已抽 1 人').waitFor()
  await popup.getByRole('button', { name: '+3 人' }).click()
  await popup.getByText('本轮已抽 4 人').waitFor()
  assert.equal(new Set(await names.allTextContents()).size, 4)
  await popup.getByRole('button', { name: '抽小组' }).click()
  await popup.getByText(/^抽中小组：..组（\d 人）$/).waitFor()

  await popup.getByRole('button', { name: '自定义' }).click()
  await popup.getByLabel('连续抽取').press('Escape')
  await popup.getByLabel('连续抽取').waitFor({ state: 'detached' })
  await choose()
  assert.deepEqual(
    (await popups()).map(({ visible, focused }) => ({ visible, focused })),
    [{ visible: true, focused: true }],
  )
  assert.equal(await names.count(), 4)
  // The same key pressed twice in a row would only leave the form.
  await popup.waitForTimeout(700)
  await popup.locator('body').press('Escape')
  await room.gone('tray-random-call')

  await choose()
  await (await room.page('tray-random-call')).getByText('本轮抽中').waitFor()
  const shell = await room.page('dashboard-shell')
  await shell.evaluate(() => desktop.tell('open-voice-call'))
  await room.page('voice-call')
  await shell.evaluate(() => desktop.tell('logout'))
  await room.page('login')
  await room.gone('voice-call')
  assert.deepEqual(await popups(), [])
  await choose()
  await room.screen.getByText('当前没有登录班级，无法随机点名。').waitFor()
})

test('a class that this PC knows is called without waiting for a school that does not answer', async () => {
  const room = await openClassroom({ loggedIn: true })
  const call = async () => {
    const asked = performance.now()
    void chooseInTray(room.client.process, '随机点名')
    await (await room.page('tray-random-call')).getByText('准备中').first().waitFor({ state: 'detached' })
    return performance.now() - asked
  }
  await room.school.connected()
  await call()
  await (await room.page('tray-random-call')).locator('body').press('Escape')
  await room.gone('tray-random-call')
  room.school.stopAnswering()
  room.school.push({ type: 'class.data.updated', scopes: ['students'] })
  await wait(200)
  assert.ok((await call()) < 9000, 'the class waits until the school has failed to answer')
})
