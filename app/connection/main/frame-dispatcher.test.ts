import assert from 'node:assert/strict'
import { once } from 'node:events'
import { Agent } from 'node:https'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import { WebSocketServer } from 'ws'
import { createFakeConnection } from '../../../test/fake-connection'
import type { Fields } from '../../desktop/shared/read'
import { createFrameDispatcher } from './frame-dispatcher'
import { frameKind } from './frame-kind'
import { createSocketOpener } from './gateway-socket'

const AUTH = { token: '春风', sessionToken: 'session', classId: 7 }

test('a frame is of one kind, the first of two that fit', () => {
  const cases: [frame: Fields, kind: string | undefined][] = [
    [{ type: 'error', code: 'desktop_class_already_online', clientRequestId: 'a' }, 'class.already.online'],
    [{ type: 'error', code: 'X', clientRequestId: 'a' }, 'request.failed'],
    [{ type: 'error', code: 'X' }, undefined],
    [{ type: 'file.transfer.offer' }, 'file.transfer'],
    [{ type: 'desktop.update.force' }, 'desktop.update'],
    [{ type: 'voice.call', action: 'points_reward' }, 'voice.call'],
    [{ type: 'broadcast.message', eventType: 'Points_Reward' }, 'points.reward'],
    [{ type: 'notification.push', payload: { moduleName: 'score.reward' } }, 'points.reward'],
    [{ type: 'notification.push', payload: { type: 'homework' } }, 'notification.push'],
    [{ type: 'broadcast.message' }, 'broadcast.message'],
    [{ type: 'toString' }, undefined],
    [{ type: 7 }, undefined],
  ]
  for (const [frame, kind] of cases) assert.equal(frameKind(frame), kind, JSON.stringify(frame))
})

test('a frame for another login or server has no effect; any other is a sign of life', async (context) => {
  const { readAuthData, server } = createFakeConnection(context, { auth: AUTH })
  const heard: unknown[] = []
  const frames = createFrameDispatcher({ readAuthData, server })
  frames.hearAll(() => heard.push('alive'))
  frames.handle('pong', () => heard.push('pong'))
  const identity = { ...AUTH, serverUrl: server.getDesktopServerBaseUrl() }
  for (const other of [{ classId: 8 }, { sessionToken: 'older' }, { serverUrl: 'http://elsewhere.test:80' }]) {
    await frames.handleGatewayPayload({ type: 'pong' }, { ...identity, ...other })
  }
  assert.deepEqual(heard, [])
  for (const frame of [null, 'pong', { type: 'pong' }, { type: 'of another time' }]) await frames.handleGatewayPayload(frame, identity)
  assert.deepEqual(heard, ['alive', 'pong', 'alive'])
})

test('a feature that fails does not keep a frame from the others', async (context) => {
  const { readAuthData, server } = createFakeConnection(context, { auth: AUTH })
  const heard: string[] = []
  const frames = createFrameDispatcher({ readAuthData, server })
  frames.handle('identity:accepted', () => assert.fail('坏了'))
  frames.handle('identity:accepted', () => heard.push('missed broadcasts'))
  const identity = { ...AUTH, serverUrl: server.getDesktopServerBaseUrl() }
  await assert.rejects(frames.handleGatewayPayload({ type: 'identity:accepted' }, identity), /坏了/)
  assert.deepEqual(heard, ['missed broadcasts'])
})

test('a burst of frames arrives whole and in order while everything else goes on', async (context) => {
  const school = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  context.after(() => school.close())
  await once(school, 'listening')
  const { readAuthData, server } = createFakeConnection(context, { auth: AUTH })
  const frames = createFrameDispatcher({ readAuthData, server })
  const seen: unknown[] = []
  let [atOnce, mostAtOnce] = [0, 0]
  frames.handle('class.data.updated', ({ number }) => {
    seen.push(number)
    atOnce++
    mostAtOnce = Math.max(mostAtOnce, atOnce)
    // Everything else has its turn now.
    if (atOnce === 1) setImmediate(() => (atOnce = 0))
    // As long as a feature may take for one frame.
    const end = performance.now() + 0.5
    while (performance.now() < end);
  })
  const identity = { ...AUTH, serverUrl: server.getDesktopServerBaseUrl() }
  const closed = new Promise<number>((resolve, reject) => {
    createSocketOpener({ secureAgent: new Agent() })(`ws://127.0.0.1:${(school.address() as AddressInfo).port}/ws`, {
      opened() {},
      said: (text) => void frames.handleGatewayPayload(JSON.parse(text), identity),
      failed: reject,
      closed: resolve,
    })
  })
  const [classroom] = await once(school, 'connection')
  for (let number = 0; number < 1000; number += 1) classroom.send(JSON.stringify({ type: 'class.data.updated', number }))
  classroom.close(1012)

  assert.equal(await closed, 1012, 'the end comes after all that was said')
  assert.deepEqual(seen, [...Array(1000).keys()])
  assert.ok(mostAtOnce < 100, `${mostAtOnce} at once`)
})
