import assert from 'node:assert/strict'
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { WebSocket } from 'ws'
import { type PowerEvent, sendPowerEvent } from '../browser-shell/control'
import { classSession, teacherSession } from '../school/credentials'
import type { School } from '../school/school'
import { startClient } from '../scripts/client-process'
import { openClassroom } from './classroom'
import type { Room } from './room'

const MINUTE = 60_000

/** The connections on which PCs have said who they are. */
const identitiesAt = ({ received }: School) =>
  received.frames.filter(({ frame }) => frame.type === 'identity').map(({ connection }) => connection)

async function logIn(room: Room, passPhrase: string) {
  const page = await room.page('login')
  for (const key of [...passPhrase, '登录']) await page.getByRole('button', { name: key, exact: true }).click()
  await room.gone('login')
}

test('whatever cuts the connection, the class is back within minutes, once, and has missed nothing', async () => {
  const room = await openClassroom({ loggedIn: true })
  const { school } = room
  const { frames } = school.received
  const { acknowledgements } = school.broadcasts
  const { heartbeats } = school.devices
  const identities = () => identitiesAt(school)
  const power = (event: PowerEvent) => sendPowerEvent(room.client.process, event)
  await school.connected()

  const cuts: { what: string; cut(): unknown; mend?(): unknown }[] = [
    { what: 'a cable is pulled and put back', cut: () => school.dropConnections() },
    {
      what: 'the server is gone for two minutes',
      async cut() {
        await school.stop()
        await room.letPass(2 * MINUTE)
      },
      mend: school.start,
    },
    {
      what: 'the server has gone silent',
      async cut() {
        school.goSilent()
        await room.letPass(2.5 * MINUTE)
      },
      mend: school.recover,
    },
    {
      what: 'an identity is never accepted',
      async cut() {
        const { length } = identities()
        school.goSilent()
        school.dropConnections()
        await room.letPass(MINUTE, () => identities().length > length)
      },
      mend: school.recover,
    },
    {
      what: 'the PC has slept, and its connection went unnoticed',
      async cut() {
        await power('suspend')
        school.goSilent()
      },
      async mend() {
        school.recover()
        await power('resume')
        await power('unlock-screen')
      },
    },
    {
      what: 'the school has forgotten the PC, and registering it fails at first',
      async cut() {
        school.refuseIdentity('DEVICE_NOT_REGISTERED')
        school.dropConnections()
        const { length } = identities()
        await room.letPass(MINUTE, () => identities().length > length)
      },
      mend() {
        school.recover()
        school.fail('devices/register', { status: 503, times: 1 })
      },
    },
  ]
  for (const { what, cut, mend } of cuts) {
    const last = identities().at(-1) ?? 0
    await cut()
    const missed = school.broadcasts.send({ content: what })
    await mend?.()
    const isBack = () => school.online().length === 1 && (identities().at(-1) ?? 0) > last
    await room.letPass(3 * MINUTE, isBack)
    await school.waitFor(isBack, `the class to be back: ${what}`)
    assert.equal(school.openConnections(), 1, what)
    await school.broadcasts.acknowledged(missed)
  }

  // Long enough for a second connection, ping or heartbeat of an earlier cut to show itself.
  const [{ length: known }, { length: said }] = [identities(), frames]
  await room.letPass(3 * MINUTE)
  assert.equal(identities().length, known, 'the connection stands')
  assert.equal(school.openConnections(), 1)
  // One ping each minute; the test itself may have taken minutes.
  const pings = frames.slice(said).filter(({ frame }) => frame.type === 'ping').length
  assert.ok(pings === 3 || pings === 4, `${pings} pings`)
  assert.equal(new Set(identities()).size, known, 'one identity for each connection')
  assert.equal(new Set(acknowledgements.map(({ messageId }) => messageId)).size, acknowledgements.length)
  // Heartbeats are not sent for each cut, only when there is something to tell.
  assert.ok(heartbeats.length < cuts.length, `${heartbeats.length} heartbeats`)
})

test('a class that another PC has taken over says so, and can be taken back', async () => {
  const room = await openClassroom({ loggedIn: true })
  const { school } = room
  await school.connected()

  school.dropConnections()
  const other = new WebSocket(school.gatewayUrl)
  const identity = { type: 'identity', classId: String(school.classId), deviceUid: 'other', token: school.deviceToken('other') }
  other.on('open', () => other.send(JSON.stringify(identity)))
  await school.connected()
  await room.letPass(3 * MINUTE, () => identitiesAt(school).length > 2)
  await room.screen.getByText('该班级账号已在另一台电脑登录').waitFor()
  await room.screen.getByRole('button', { name: '知道了' }).click()

  other.close()
  await school.waitFor(() => !school.online().length, 'the other PC to leave')
  await logIn(room, school.passPhrase)
  assert.notEqual((await school.connected()).deviceUid, 'other')
})

test('a class stays logged in through a clean-up and a power cut, until another class takes the PC, and no credential lies open', async () => {
  const room = await openClassroom({ windows: true })
  const { school } = room
  const [, otherClass] = school.classes
  await logIn(room, school.passPhrase)
  const { deviceUid } = await school.connected()
  // Whatever cleans up this PC, the class is still reached.
  rmSync(join(room.userData, 'auth.json'))
  await school.broadcasts.acknowledged(school.broadcasts.send({ content: '下午大扫除' }))

  room.client.process.kill('SIGKILL')
  await room.client.ended
  await school.waitFor(() => !school.online().length, 'the power cut')
  writeFileSync(join(room.userData, 'settings.json'), '{"desktopDevice": ')
  await room.restart()
  assert.equal((await school.connected()).deviceUid, deviceUid, 'the same PC, though its settings were damaged')
  const secrets = [school.passPhrase, classSession(school.classId), school.deviceToken(deviceUid)]
  assertSecret(room, secrets)

  const shell = await room.page('dashboard-shell')
  await shell.evaluate(() => desktop.tell('logout'))
  const login = await room.page('login')
  await login.getByRole('tab', { name: '扫码登录' }).click()
  await login.getByRole('button', { name: 'APP 扫码' }).click()
  const desk = await room.screen.context().newPage()
  await desk.goto(school.deskUrl)
  await desk.getByRole('button', { name: '确认登录' }).click()
  await login.getByRole('button', { name: otherClass?.name }).click()
  await school.connected(otherClass?.id)
  assert.equal(school.online().length, 1)
  assertSecret(room, [...secrets, teacherSession(school.teacher.id), otherClass?.passPhrase ?? ''])
})

test('a thousand messages at once are all taken, in their order', async () => {
  const { school } = await openClassroom({ loggedIn: true })
  await school.connected()
  const sent = Array.from({ length: 1000 }, (_, number) => school.broadcasts.send({ content: `第 ${number} 条` }))
  // A message that comes both live and with the missed ones is acknowledged twice.
  const taken = () => [...new Set(school.broadcasts.acknowledgements.map(({ messageId }) => messageId))]
  await school.waitFor(() => taken().length === sent.length, 'a thousand acknowledgements')
  assert.deepEqual(taken(), sent)
})

test('a second start brings up the window that the class was at, unless the PC has started the client by itself', async () => {
  const room = await openClassroom()
  const startAgain = (...args: string[]) => startClient({ args, environment: { XDG_CONFIG_HOME: dirname(room.userData) } }).ended
  const windowOf = (page: string) => room.screen.locator(`iframe[data-page="${page}"]`)
  await (await room.page('login')).getByTitle('最小化').click()
  await windowOf('login').waitFor({ state: 'hidden' })
  assert.equal(await startAgain(), 0)
  await windowOf('login').waitFor({ state: 'visible' })

  await logIn(room, room.school.passPhrase)
  await room.school.connected()
  await windowOf('dashboard-shell').waitFor({ state: 'hidden' })
  assert.equal(await startAgain('--tvr-unattended-startup'), 0)
  assert.equal(await windowOf('dashboard-shell').isVisible(), false)
  assert.equal(await startAgain(), 0)
  await windowOf('dashboard-shell').waitFor({ state: 'visible' })
  assert.equal(identitiesAt(room.school).length, 1)
})

/** Looks through all files of the client and all that it has logged. */
function assertSecret(room: Room, secrets: string[]) {
  const files = readAll(room.userData)
  assert.ok(files.some(([path]) => path.endsWith('auth.json')))
  const places = [['the log', room.log()], ...files]
  for (const [place, content = ''] of places) {
    // Digits of a pass phrase also turn up within longer numbers.
    for (const secret of secrets) assert.doesNotMatch(content, new RegExp(`(?<!\\w)${secret}(?!\\w)`), place)
  }
}

function readAll(folder: string): [path: string, content: string][] {
  try {
    return readdirSync(folder, { recursive: true, encoding: 'utf8' })
      .map((name) => join(folder, name))
      .filter((path) => statSync(path).isFile())
      .map((path) => [path, readFileSync(path, 'latin1')])
  } catch (error) {
    // The client writes a file under another name first, and has renamed it meanwhile.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return readAll(folder)
    throw error
  }
}

test('a PC that was set up from another one’s disk becomes a device of its own, whose class logs in once', async () => {
  const uuids = ['4C4C4544-0042-3510-8056-B7C04F4B5732', '4C4C4544-0042-3510-8056-B7C04F4B5733'] as const
  let uuid: string = uuids[0]
  const room = await openClassroom({ loggedIn: true, windows: true })
  room.programs.answer('powershell.exe', ({ script }) => (script.includes('Win32_ComputerSystemProduct') ? `${uuid}\r\n` : undefined))
  const kept = () => JSON.parse(readFileSync(join(room.userData, 'settings.json'), 'utf8')).desktopDevice ?? {}
  await room.letPass(MINUTE, () => kept().machine === uuids[0] && kept().uid?.stable)
  const original = kept().uid.stable

  uuid = uuids[1]
  await room.restart()
  await room.screen.getByRole('button', { name: '知道了' }).click()
  await logIn(room, room.school.passPhrase)
  await room.letPass(MINUTE, () => kept().uid?.stable)
  assert.equal(kept().machine, uuids[1])
  assert.notEqual(kept().uid.stable, original)
})
