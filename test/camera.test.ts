import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openClassroom } from './classroom'
import { filmOf, sheetWithCode } from './film'
import { openSettings } from './main-window'
import { createTestFolder } from './test-folder'

test('a camera is fixed for one use, whose page opens no other one and reads codes with it', async (context) => {
  const camera = join(createTestFolder(context), 'sheet.y4m')
  writeFileSync(camera, filmOf(sheetWithCode('{"code":"作业-0042"}')))
  const room = await openClassroom({ camera, keepIds: true, loggedIn: true, args: ['--show-main-window'] })
  const settings = await openSettings(room, '通用设置', '摄像头')
  await settings.getByRole('button', { name: '识别摄像头名称' }).click()
  await settings.getByText('已找到 1 个摄像头。').waitFor()
  await settings.getByText('诊断工具').click()
  const choice = settings.getByLabel('二维码测试')
  await choice.selectOption({ index: 1 })
  await settings.getByRole('button', { name: '保存摄像头设置' }).click()
  await settings.getByText('已保存摄像头设置').waitFor()
  const fixed = await choice.inputValue()

  await settings.getByRole('button', { name: '打开二维码测试' }).click()
  const scanner = await room.page('qr-test')
  await scanner.getByRole('button', { name: '开始摄像头测试' }).click()
  await scanner.getByText('识别成功').waitFor()
  await scanner.getByText('"code": "作业-0042"').waitFor()
  const shown = scanner.getByLabel('选择摄像头')
  assert.deepEqual([await shown.inputValue(), await shown.isDisabled()], [fixed, true])
  await scanner.getByRole('button', { name: '关闭' }).click()
  await room.gone('qr-test')
})
