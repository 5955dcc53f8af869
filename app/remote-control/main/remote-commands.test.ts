import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeConnection } from '../../../test/fake-connection'
import { normalizeGatewayMessage } from '../../broadcast/shared/broadcast-message'
import type { Fields } from '../../desktop/shared/read'
import { createRemoteCommands } from './remote-commands'

test('a command is carried out by whoever offers it, for this class only', async (context) => {
  const { readAuthData } = createFakeConnection(context, { auth: { classId: 7 } })
  const control = (platform: NodeJS.Platform) => createRemoteCommands({ platform, readAuthData })
  const windows = control('win32')
  windows.onCommand('lock_system', () => undefined)
  windows.onCommand('launch_app', () => ({ success: false, message: '不允许启动该应用' }), {
    checksClass: ({ content }) => content.includes('paper_grading'),
  })

  const otherClass = '此指令发给了其他班级，本机未执行'
  const cases: [action: string, frame: Fields, refused: string | undefined][] = [
    ['lock_system', {}, undefined],
    ['lock_system', { classId: '7' }, undefined],
    ['lock_system', { classId: 8 }, otherClass],
    ['lock_system', { content: '{"class_id":8}' }, otherClass],
    ['launch_app', { classId: 8, content: '{"appId":"paper_grading"}' }, '不允许启动该应用'],
    ['launch_app', { classId: 8, content: '{"appId":"browser"}' }, otherClass],
    ['Lock_System', {}, '未知系统控制动作'],
  ]
  for (const [action, frame, refused] of cases) {
    const message = normalizeGatewayMessage(frame, { classId: 7, now: 0 })
    const { message: said } = await windows.executeRemoteSystemControlAction(action, message)
    assert.equal(said, refused, `${action} ${JSON.stringify(frame)}`)
  }

  const message = normalizeGatewayMessage({}, { classId: 7, now: 0 })
  const elsewhere = await control('linux').executeRemoteSystemControlAction('lock_system', message)
  assert.deepEqual(elsewhere, { success: false, message: '当前设备暂不支持此系统控制操作。' })
})
