import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openClassroom } from './classroom'
import { openSettings } from './main-window'

test('a teacher has Windows start the client whatever happens, with the class logged in and out of sight', async () => {
  const room = await openClassroom({ windows: true, loggedIn: true, args: ['--show-main-window'] })
  const settings = await openSettings(room, '通用设置', '启动与登录')
  await settings.getByText('已启用，启动路径有效').waitFor()
  await settings.getByText('强制模式未开启').waitFor()
  await settings.getByRole('button', { name: '一键启用三项' }).click()
  await settings.getByText('已保存，下次启动生效。').waitFor()
  await settings.getByText('登录任务正常').waitFor()
  assert.equal(await settings.getByRole('switch', { checked: true }).count(), 3)
  await room.programs.whenTold('schtasks.exe', ({ args }) => args[0] === '/Create' && args.includes('TVR-tavrel-AutoStart'))
})
