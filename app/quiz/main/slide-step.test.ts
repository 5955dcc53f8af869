import assert from 'node:assert/strict'
import { test } from 'node:test'
import { step } from './slide-step'

test('the phone reads why slides were not turned', async () => {
  const turn = (command: string, platform: NodeJS.Platform, errors = '') =>
    step(command, { platform, runCommand: async () => ({ code: 1, output: Buffer.alloc(0), errors: Buffer.from(errors) }) })
  const cases: [string, NodeJS.Platform, string, string][] = [
    ['presentation.next', 'win32', ' 请先在电脑上开始PowerPoint放映\r\n', '请先在电脑上开始PowerPoint放映'],
    ['presentation.previous', 'win32', '', '未找到正在放映的PowerPoint课件'],
    ['presentation.next', 'linux', '', '当前平台请使用原生USB课件遥控模式'],
    ['presentation.close', 'win32', '', '无效课件指令'],
  ]
  for (const [command, platform, errors, message] of cases) await assert.rejects(turn(command, platform, errors), { message })
})
