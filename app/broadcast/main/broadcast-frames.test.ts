import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { createFakeConnection } from '../../../test/fake-connection'
import type { Fields } from '../../desktop/shared/read'
import { createBroadcastFrames, type SystemControlResult } from './broadcast-frames'
import { createBroadcastMemory } from './broadcast-memory'

test('a teacher’s command runs once, and its sender hears how it ended', async (context) => {
  const cases: [what: string, action: string | undefined, more: Fields, log: string[]][] = [
    ['done', 'lock_system', {}, ['run lock_system', 'received', 'received']],
    ['refused', 'no', {}, ['run no', 'failed: Command execution failed', 'run no', 'failed: Command execution failed']],
    ['broken', 'throw', {}, ['run throw', 'failed: 坏了', 'run throw', 'failed: 坏了']],
    ['without an action', undefined, {}, ['shown', 'shown']],
  ]
  for (const [what, action, more, expected] of cases) {
    const { log, command } = openCommands(context, async (name) => {
      if (name === 'throw') throw new Error('坏了')
      return { success: name !== 'no' }
    })
    await command(action, more)
    await command(action, more)
    assert.deepEqual(log, expected, what)
  }
})

test('a command that has its id only at the top of its frame is recognised when it comes again', async (context) => {
  const { log, handle } = openCommands(context, async () => ({ success: true }))
  const frame = { type: 'broadcast.message', id: 12, messageType: 'command', metadata: { command: 'lock_system' } }
  await handle(frame)
  await handle(frame)
  assert.deepEqual(log, ['run lock_system', 'received', 'received'])
})

test('a command that is sent again while it runs is neither run nor answered twice', async (context) => {
  let finish = () => {}
  const { log, command } = openCommands(context, () => new Promise((resolve) => (finish = () => resolve({ success: true }))))
  const running = command('launch_app')
  await command('launch_app')
  finish()
  await running
  assert.deepEqual(log, ['run launch_app', 'received'])
})

function openCommands(context: TestContext, execute: (action: string) => Promise<SystemControlResult>) {
  context.mock.method(console, 'error', () => {})
  const connection = createFakeConnection(context, { auth: { classId: 7 } })
  const memory = createBroadcastMemory({ ...connection, unseen: () => [] })
  const log: string[] = []
  const handle = createBroadcastFrames({
    clock: connection.clock,
    connection,
    intake: {
      processGatewayBroadcast: async () => log.push('shown') > 0,
      sendBroadcastDisplayedAck: (_, status, reason) => void log.push([status, reason].filter(Boolean).join(': ')),
    },
    memory,
    executeRemoteSystemControlAction(action) {
      log.push(`run ${action}`)
      return execute(action)
    },
  })
  const command = (action: string | undefined, more: Fields = {}) =>
    handle({ type: 'broadcast.message', messageType: 'command', messageId: 'm1', metadata: { command: action }, ...more })
  return { log, command, handle, memory }
}
