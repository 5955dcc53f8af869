import assert from 'node:assert/strict'
import { cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { type School, startSchool } from '../school/school'
import { openClassroom } from './classroom'
import { connectDevices, openConsole, QUESTION } from './quiz-devices'
import type { Room, RoomOptions } from './room'
import { createTestFolder } from './test-folder'

const MINUTE = 60_000
/** Copies the build into a folder of the test's own. `name` writes the school's address into it, as schools' own builds have it. */
function layBuild(context: TestContext) {
  const folder = createTestFolder(context)
  cpSync('dist/app', folder, { recursive: true })
  const manifest = join(folder, 'package.json')
  return {
    main: join(folder, 'start.js'),
    name(serverUrl: string) {
      const { desktopRuntime, ...build } = JSON.parse(readFileSync(manifest, 'utf8'))
      const addresses = { serverUrl, gatewayUrl: `${serverUrl.replace('http', 'ws')}/ws` }
      writeFileSync(manifest, JSON.stringify({ ...build, desktopRuntime: { ...desktopRuntime, ...addresses } }))
    },
  }
}

async function logIn(room: Room, { passPhrase, id }: School['classes'][number]) {
  const page = await room.page('login')
  for (const key of [...passPhrase, '登录']) await page.getByRole('button', { name: key, exact: true }).click()
  await room.gone('login')
  await room.school.connected(id)
}

const read = (room: Room, file: string) => JSON.parse(readFileSync(join(room.userData, file), 'utf8'))

test('a PC is used for a day, its disk is copied, and an update moves the school: each class keeps its own, and no other’s', async (context) => {
  const school = await startSchool()
  context.after(() => school.stop())
  const [one, other] = school.classes as [School['classes'][number], School['classes'][number]]
  const build = layBuild(context)
  build.name(school.origin)
  const openPc = (mainboard: string, { environment, setUp }: RoomOptions = {}) =>
    openClassroom({
      school,
      windows: true,
      main: build.main,
      args: ['--show-main-window'],
      environment: { DESKTOP_BROADCAST_SERVER_URL: '', DESKTOP_BROADCAST_GATEWAY_URL: '', ...environment },
      setUp(pc) {
        const uuid = `4C4C4544-0042-3510-8056-${mainboard}`
        pc.programs.answer('powershell.exe', ({ script }) => (script.includes('Win32_ComputerSystemProduct') ? uuid : undefined))
        setUp?.(pc)
      },
    })

  const first = await openPc('B7C04F4B5732')
  await logIn(first, one)
  const quiz = await openConsole(first)
  const devices = await connectDevices(first, quiz, 2)
  await quiz.control('start', QUESTION)
  await school.answerDevices.report()
  assert.ok((await devices[0]?.press('1'))?.success)
  const { scope, serverId } = await quiz.control('stop')
  await first.letPass(MINUTE, () => read(first, 'settings.json').desktopDevice?.machine)
  await first.stop()

  // Another room, and another network.
  const second = await openPc('B7C04F4B5733', {
    environment: { WIRELESS_QUIZ_DISCOVERY_PORT: '39990' },
    setUp: ({ userData }) => cpSync(first.userData, userData, { recursive: true }),
  })
  await second.screen.getByRole('button', { name: '知道了' }).click()
  await logIn(second, other)
  const copied = await (await openConsole(second)).snapshot()
  assert.notEqual(copied.serverId, serverId)
  assert.deepEqual([copied.hardware.devices, copied.history, copied.devices], [[], [], []])
  assert.equal(read(second, 'wireless-quiz/identity.json').serverId, copied.serverId)

  await first.restart()
  await school.waitFor(() => school.online().length === 2, 'both classes')
  assert.equal(new Set(school.online().map(({ deviceUid }) => deviceUid)).size, 2)

  build.name(school.origin.replace('127.0.0.1', 'localhost'))
  await first.restart()
  // The new address has refused this one's login, and the class had to log out.
  await second.stop()
  rmSync(join(second.userData, 'auth.json'))
  await second.restart()
  await logIn(second, other)
  await school.waitFor(() => school.online().length === 2, 'both classes at the new address')
  const kept = await (await openConsole(first)).until(({ running }) => running)
  assert.deepEqual([kept.scope?.key, kept.serverId, kept.history.length], [scope?.key, serverId, 1])
  await school.answerDevices.report()
  await (await openConsole(first)).until(({ summary }) => summary.online === 2)
  const moved = await (await openConsole(second)).snapshot()
  assert.deepEqual([moved.scope?.key, moved.serverId, moved.hardware.devices], [copied.scope?.key, copied.serverId, []])

  // The next login, too, finds what the class has had at the old address.
  await (await first.page('dashboard-shell')).evaluate(() => desktop.tell('logout'))
  await logIn(first, one)
  const again = await (await openConsole(first)).until(({ running }) => running)
  assert.deepEqual([again.scope?.key, again.history.length], [scope?.key, 1])
})

test('a copy whose mainboard has no number asks for its class at once, when it is started as a new device', async () => {
  const serverId = 'that of the other PC'
  const room = await openClassroom({
    loggedIn: true,
    args: ['--new-device'],
    setUp({ userData }) {
      mkdirSync(join(userData, 'wireless-quiz'))
      writeFileSync(join(userData, 'wireless-quiz/identity.json'), JSON.stringify({ serverId }))
    },
  })
  const [own] = room.school.classes as [School['classes'][number]]
  await logIn(room, own)
  assert.notEqual(read(room, 'wireless-quiz/identity.json').serverId, serverId)
})

test('a class that logs in on a copy before anybody knows that it is one stays, and becomes a device of its own', async () => {
  const copiedUid = `desktop-v3-${'a'.repeat(36)}`
  let say = (_uuid: string) => {}
  const uuid = new Promise<string>((resolve) => (say = resolve))
  const room = await openClassroom({
    windows: true,
    setUp({ userData, programs }) {
      const desktopDevice = { machine: '4C4C4544-0042-3510-8056-B7C04F4B5732', uid: { stable: copiedUid } }
      writeFileSync(join(userData, 'settings.json'), JSON.stringify({ desktopDevice }))
      programs.answer('powershell.exe', ({ script }) => (script.includes('Win32_ComputerSystemProduct') ? uuid : undefined))
    },
  })
  const [own] = room.school.classes as [School['classes'][number]]
  await logIn(room, own)
  assert.equal(room.school.online()[0]?.deviceUid, copiedUid)
  say('4C4C4544-0042-3510-8056-B7C04F4B5733')
  const isRenewed = () => room.school.online().some(({ deviceUid }) => deviceUid !== copiedUid)
  await room.letPass(MINUTE, isRenewed)
  await room.school.waitFor(isRenewed, 'the class as a new device')
  const { login, desktopDevice } = read(room, 'settings.json')
  assert.ok(login.passPhrase, 'the pass phrase is still there')
  assert.equal(desktopDevice.uid.stable, room.school.online()[0]?.deviceUid)
})
