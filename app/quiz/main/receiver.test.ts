import assert from 'node:assert/strict'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { type TestContext, test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import { createTestFolder } from '../../../test/test-folder'
import type { QuizClassScope } from '../shared/quiz'
import { createWirelessQuizService } from './quiz-service'
import { localAddress } from './receiver'

const CLASS: QuizClassScope = { key: 'a'.repeat(24), classId: '7', schoolId: '1', className: '三年级二班' }
const CLAIM = '0'.repeat(64)

test('the receiver answers devices, and refuses what none would send', async (context) => {
  const { post, url } = await open(context)
  const health = await fetch(`${url}/quiz/v1/health`)
  assert.equal(health.headers.get('cache-control'), 'no-store')
  assert.equal((await health.json()).available, true)

  const answers = {
    'a browser': [await post('announce', {}, { Origin: 'http://evil.example' }), 403],
    'no list': [await post('announce', []), 400],
    'too much': [await post('announce', { text: 'x'.repeat(8192) }), 413],
    stranger: [await post('nothing', { deviceId: 'DEVICE-1' }), 401],
    'no claim': [await post('announce', { deviceId: 'DEVICE-1' }), 400],
    'a name of its own': [await post('announce', { deviceId: '__proto__', claimHash: CLAIM }), 200],
    'another class': [await post('announce', { deviceId: 'DEVICE-1', claimHash: CLAIM, targetClassKey: 'b'.repeat(24) }), 403],
  } as const
  for (const [what, [{ status, body }, expected]] of Object.entries(answers)) {
    assert.deepEqual([status, body.success], [expected, expected === 200], what)
  }
  assert.equal((await fetch(`${url}/quiz/v2/heartbeat`)).status, 404)
})

test('an older device is paired with the code on the screen', async (context) => {
  const { service, url } = await open(context)
  const post = async (path: string, said: object) => {
    const reply = await fetch(`${url}/quiz/v1/${path}`, { method: 'POST', body: JSON.stringify(said) })
    return { status: reply.status, ...(await reply.json()) }
  }
  const { code } = await service.control('pairing')
  assert.equal((await post('pair', { code: '000000', deviceId: 'OLD-01' })).status, 403)
  const { token, className } = await post('pair', { code, deviceId: 'OLD-01' })
  assert.equal(className, '三年级二班')
  await service.control('device', { id: 'OLD-01', name: '7' })
  const wish = { number: '1', mode: 'single', keys: ['A', 'B'] }
  await service.control('start', wish)
  const { session, name } = await post('heartbeat', { deviceId: 'OLD-01', token, key: 'B' })
  assert.deepEqual([name, session.keys, service.snapshot().devices[0]?.lastKey], ['7', ['A', 'B'], 'B'])
  const answer = { deviceId: 'OLD-01', token, sessionId: session.id, answer: 'b', eventId: 'e1' }
  assert.equal((await post('answer', answer)).accepted, 'B')
  assert.equal((await post('answer', { ...answer, token: 'x' })).status, 401)

  // Its pupil gets another one while it is charged, and keeps that.
  await service.control('device', { id: 'OLD-01', name: '7', person: '丁诺', studentId: '4', enabled: false })
  await post('pair', { code, deviceId: 'OLD-02' })
  await service.control('device', { id: 'OLD-02', name: '8', person: '丁诺', studentId: '4' })
  await post('pair', { code, deviceId: 'OLD-01' })
  assert.deepEqual(
    service.snapshot().devices.map((device) => [device.name, device.person, device.enabled]),
    [
      ['7', '', true],
      ['8', '丁诺', true],
    ],
  )
  await service.control('close-pairing')
  assert.equal((await post('pair', { code, deviceId: 'OLD-02' })).status, 403)
})

test('whoever asks too often is turned away for a minute, whatever the clock is set to', async (context) => {
  const { url, clock } = await open(context)
  const guess = async () => (await fetch(`${url}/quiz/v1/pair`, { method: 'POST', body: '{"code":"000000"}' })).status
  const guessOn = async () => {
    while ((await guess()) === 403);
  }
  await guessOn()
  await clock.advance(59_000)
  assert.equal(await guess(), 429)
  await clock.advance(1000)
  await guessOn()
  clock.set(-8 * 3600_000)
  await clock.advance(60_000)
  assert.equal(await guess(), 403)
})

test('a device finds its PC by asking the network, and one of another PC is only listed', async (context) => {
  const { service, discoveryPort } = await open(context)
  const socket = createSocket('udp4')
  context.after(() => socket.close())
  const ask = (question: object) => socket.send(JSON.stringify({ type: 'TVR_QUIZ_DISCOVER', ...question }), discoveryPort, '127.0.0.1')
  ask({ protocol: 2, serverId: 'another', deviceId: 'DEVICE-1', claimHash: CLAIM })
  ask({ protocol: 2, targetClassKey: 'b'.repeat(24) })
  ask({ protocol: 1 })
  const [reply] = await once(socket, 'message')
  const { serverId, port } = service.snapshot()
  assert.deepEqual(JSON.parse(String(reply)), { type: 'TVR_QUIZ_SERVER', protocol: 1, serverId, classKey: CLASS.key, port })
  assert.deepEqual(
    service.snapshot().hardware.discovered.map(({ id, ownerServerId }) => [id, ownerServerId]),
    [['DEVICE-1', 'another']],
  )
  await assert.rejects(service.control('hardware-bind', { id: 'DEVICE-1' }), { status: 409 })
})

test('the receiver is opened once, however often it is wanted, and ends what is asked when it closes', async (context) => {
  const { service, url } = await open(context)
  const { port } = service.snapshot()
  await Promise.all([service.start(), service.start()])
  assert.equal(service.snapshot().port, port)
  const closing = service.close()
  await Promise.all([service.start(), closing])
  assert.equal(service.snapshot().running, true)
  await service.suspend()
  assert.deepEqual([service.snapshot().running, service.snapshot().scope], [false, null])
  await assert.rejects(fetch(`${url}/quiz/v1/health`))
  await assert.rejects(service.start(), { status: 409 })
  assert.equal(service.snapshot().receiverError, '请先登录并选择班级')
})

test("only addresses of a classroom's own network count as local", () => {
  const own = ['10.0.0.1', '172.16.0.1', '172.31.255.255', '192.168.1.20']
  const others = ['172.32.0.0', '192.169.0.1', '10.0.0.256', '10.0.0', 'school.test', '', undefined, '127.0.0.1']
  assert.deepEqual([own.filter(localAddress), others.filter(localAddress)], [own, []])
})

async function open(context: TestContext) {
  // The service writes what is left before its folder is deleted.
  context.after(() => service.suspend())
  const probe = createSocket('udp4')
  await new Promise<void>((resolve) => probe.bind(0, resolve))
  const discoveryPort = probe.address().port
  await new Promise<void>((resolve) => probe.close(() => resolve()))
  const clock = createFakeClock(Date.parse('2026-09-01T00:00:00Z'))
  const service = createWirelessQuizService({
    clock,
    folder: createTestFolder(context),
    scope: () => CLASS,
    changed() {},
    execute: async () => ({ message: '' }),
    host: '127.0.0.1',
    port: 0,
    discoveryPort,
  })
  await service.start()
  const url = `http://127.0.0.1:${service.snapshot().port}`
  return {
    service,
    clock,
    url,
    discoveryPort,
    async post(action: string, said: unknown, headers: Record<string, string> = {}) {
      const reply = await fetch(`${url}/quiz/v2/${action}`, { method: 'POST', headers, body: JSON.stringify(said) })
      return { status: reply.status, body: await reply.json() }
    },
  }
}
