/*
 * Drives the connection test, the repair and the repair's reset against fakes, so no real network
 * or waiting is involved. The diagnostics tests script lookups, HTTP answers and socket events
 * through one helper and then read the report. The repair tests hold the status fixed and move the
 * fake clock. The reset test works on a fake saved login and logs the order of the side effects.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import { createFakeConnection, createFakeHttp, createSingleRoute, type FakeAnswer } from '../../../test/fake-connection'
import { diagnosisText } from '../shared/diagnosis'
import type { RealtimeGatewayStatus } from '../shared/gateway'
import { createConnectionDiagnostics } from './connection-diagnostics'
import { createConnectionRepair, createRepairReset } from './connection-repair'
import type { GatewaySocketEvents } from './gateway-socket'
import { HttpError } from './http'
import { SERVICE_ENDPOINTS } from './service-endpoints'

/**
 * An error that carries its reason in `code`, as Node's own network errors do.
 */
const failure = (code: string) => Object.assign(new Error(code), { code })

/**
 * Whatever `play` leaves out goes well: names resolve, requests get an empty answer object, and
 * sockets open.
 */
function openDiagnostics(play: {
  lookup?: (host: string) => Promise<unknown>
  answer?: (host: string) => FakeAnswer
  socket?: (events: GatewaySocketEvents) => void
}) {
  const clock = createFakeClock(1_000_000)
  const { http, requests } = createFakeHttp(({ url }) => play.answer?.(new URL(url).host) ?? {})
  // Keeps each URL for which a socket was asked, so that a test can count the attempts.
  const sockets: string[] = []
  const diagnostics = createConnectionDiagnostics({
    clock,
    endpoints: SERVICE_ENDPOINTS.endpoints,
    getStatus: () =>
      ({
        connected: true,
        authenticated: false,
        serviceRoute: createSingleRoute().snapshot(),
        registration: { message: '' },
      }) as RealtimeGatewayStatus,
    lookup: play.lookup ?? (async () => {}),
    http,
    openSocket(url, events) {
      sockets.push(url)
      // The event comes after `openSocket` has returned, so the caller already holds the socket
      // when it hears of it. This runs on the real event loop and needs no step of the fake clock.
      setImmediate(() => (play.socket ?? (({ opened }) => opened()))(events))
      return { isOpen: () => true, send: () => assert.fail('it says nothing'), close() {}, abort() {} }
    },
  })
  return { clock, diagnostics, requests, sockets }
}

test('people are told of each server in words that help, however it fails', async () => {
  const { clock, diagnostics, requests, sockets } = openDiagnostics({
    lookup: async (host) => {
      // Only the third server's name fails to resolve, so its HTTPS and socket results stay
      // undefined in the table below.
      if (host.startsWith('cloud')) throw failure('ENOTFOUND')
    },
    // The standby server answers with a web page, which yields no error code but `eligible:
    // false`; the main server fails with a certificate error.
    answer: (host) => (host.startsWith('standby') ? { body: '<html>' } : new HttpError('expired', 'CERT_HAS_EXPIRED')),
    socket: ({ failed }) => failed(new Error('502')),
  })
  // Two calls at once must share one run, so both get the very same report object.
  const [report, shared] = await Promise.all([diagnostics.run(), diagnostics.run()])
  assert.equal(report, shared)
  const { length } = requests
  assert.equal(await diagnostics.run(), report, 'a young report answers again')
  // Two sockets, not three: the server without an address is never tried. The request count has
  // not grown since the first report.
  assert.deepEqual([requests.length, sockets.length], [length, 2])
  assert.deepEqual(
    report.routes.map(({ label, dns, https, websocket }) => [label, dns.ok, https?.code ?? https?.eligible, websocket?.code]),
    [
      ['8号服务器', true, 'CERT_HAS_EXPIRED', 'WS_HANDSHAKE_FAILED'],
      ['9号备用服务器', true, false, 'WS_HANDSHAKE_FAILED'],
      ['备用服务器', false, undefined, undefined],
    ],
  )
  const lines = diagnosisText(report).split('\n')
  assert.equal(lines[1], '当前客户端：已连接，尚未通过身份验证')
  assert.deepEqual(lines.slice(3, 6), [
    '8号服务器（school.tavrel.example）',
    '域名：域名解析成功',
    '服务：安全证书验证失败，请核对电脑日期时间；时间正确时请联系管理员。',
  ])
  assert.equal(lines[10], '服务：服务器可访问，尚未确认可承接业务；备用线路仅在接管后使用。')
  assert.deepEqual(lines.slice(-3), [
    '域名：域名解析失败，请检查网络或 DNS。',
    '服务：域名解析失败，未测试',
    '实时通道：域名解析失败，未测试',
  ])
  // Without this the young report would come back once more; `notEqual` compares identity, not
  // content.
  diagnostics.invalidate()
  assert.notEqual(await diagnostics.run(), report)
  assert.equal(clock.waiting(), 0)
})

test('a network that swallows everything ends the test in time', async () => {
  const { clock, diagnostics } = openDiagnostics({
    lookup: (host) => (host.startsWith('cloud') ? new Promise(() => {}) : Promise.resolve()),
    socket() {},
  })
  const report = diagnostics.run()
  // The clock must move between the start of the run and its await, because neither the lookup nor
  // the socket ever answers.
  await clock.advance(4000)
  const [main, , cloud] = (await report).routes
  assert.deepEqual([main?.websocket?.code, cloud?.dns.code], ['DIAGNOSTIC_TIMEOUT', 'DIAGNOSTIC_TIMEOUT'])
})

test('a repair waits until the school accepts the PC, and ends when the login changes', async () => {
  const waiting = { authenticated: false, registration: { message: '' } }
  const stale = '登录状态已变化，请在当前账号重新测试。'
  const accepted = '连接修复成功，已通过服务器身份验证。'
  // Each row gives the status, whether the login is still current, the milliseconds to pass and
  // the expected result. The last row looks at 0, 250, up to 25,000 ms, which is 101 looks with a
  // pause of 250 ms after each, so it ends at 25,250.
  for (const [status, isCurrent, takes, outcome] of [
    [{ ...waiting, authenticated: true }, true, 0, { success: true, authenticated: true, message: accepted }],
    [
      { ...waiting, registration: { message: '请重新登录', requiresLogin: true } },
      true,
      0,
      { success: false, requiresLogin: true, message: '请重新登录' },
    ],
    [waiting, false, 0, { success: false, message: stale }],
    [
      waiting,
      true,
      25_250,
      { success: false, message: '已清理连接状态并重新连接，暂未通过服务器验证。请点击连接测试查看原因；客户端会继续自动重连。' },
    ],
  ] as const) {
    const clock = createFakeClock(1000)
    const scope = { generation: 1, identity: '', origin: '' }
    const repair = createConnectionRepair({
      clock,
      reset: async () => scope,
      reconnect() {},
      getStatus: () => status,
      isCurrent: () => isCurrent,
    })
    const first = repair.run()
    await clock.advance(takes)
    assert.deepEqual(await first, outcome)
    // The cooldown counts from the start of a run. After 25,250 ms it is over, and a second run
    // would begin and wait for a clock that nobody moves.
    if (takes < 15_000) assert.equal((await repair.run()).message, '请稍候再修复连接。')
  }
})

test('a repair forgets the registration and keeps the login and the PC', async (context) => {
  const auth = { token: '春风', classId: 7, schoolId: 1, deviceUid: 'uid', deviceToken: 'secret', loginTime: '2026-09-01T00:00:00.000Z' }
  const { authSession, readAuthData, savedLogin } = createFakeConnection(context, { auth })
  const done: string[] = []
  const reset = createRepairReset({
    authSession,
    readAuthData,
    // This login has no `sessionToken`, so the reset must skip the school refresh altogether.
    refreshCachedAuthSchoolForSelectedClass: () => assert.fail('a class with its pass phrase needs no teacher'),
    registration: { forgetRegistration: (of) => void done.push(`forget ${of?.deviceUid}`) },
    stopGateway: () => void done.push('stop'),
    forgetWaits: () => void done.push('waits'),
  })
  const before = authSession.capture()
  const scope = await reset()
  // The reset makes scopes taken earlier stale and hands back the one that counts from now on.
  assert.deepEqual([authSession.isCurrent(before), authSession.isCurrent(scope)], [false, true])
  assert.deepEqual(readAuthData(), { ...auth, deviceToken: '' })
  assert.deepEqual(done, ['stop', 'forget uid', 'waits'])
  savedLogin.deleteAuthData()
  // With no saved login there is no device UID, school or class to find, so the reset refuses
  // before it stops the gateway.
  await assert.rejects(reset(), { message: '请先登录班级账号。' })
})
