import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { createFakeConnection } from '../../../test/fake-connection'
import { createTestFolder } from '../../../test/test-folder'
import type { AuthData } from '../shared/auth'
import { createMachine } from './machine'

const ofClass = (classId: number): AuthData => ({ classId, token: `phrase ${classId}`, loginTime: '2026-09-01T00:00:00.000Z' })

/** A disk with the client's files, which can be put into one PC after the other. */
function createDisk(context: TestContext) {
  context.mock.method(console, 'warn', () => {})
  const userData = createTestFolder(context)
  /** Starts the client with the disk in the PC that has this mainboard. */
  return (mark: string) => {
    const connection = createFakeConnection(context, { userData })
    const { readAuthData, savedLogin, settings } = connection
    const machine = createMachine({ ...connection, readMark: async () => mark })
    const done: string[] = []
    machine.renewOnCopy(() => done.push('new names'))
    const note = (what: string) => () => void done.push(what)
    const logIn = (classId: number) => {
      savedLogin.writeAuthData({ ...ofClass(classId), ...(!machine.isKnown() && { madeBeforeCheck: true }) })
      machine.follow(classId)
    }
    machine.follow(readAuthData()?.classId)
    return {
      done,
      logIn,
      settings,
      classId: () => readAuthData()?.classId,
      takeForCopy: () => machine.takeForCopy(savedLogin.deleteAuthData),
      check: () =>
        machine.check({
          classId: () => readAuthData()?.classId,
          leave() {
            done.push('logged out')
            savedLogin.deleteAuthData()
          },
          renewDevice: note('new device'),
          reconnect: note('reconnects'),
        }),
    }
  }
}

test('a copied disk’s login ends, and another class gets new names for the PC; the same one may only have moved', async (context) => {
  const start = createDisk(context)
  const original = start('A')
  original.logIn(7)
  await original.check()
  await start('A').check()

  const copy = start('B')
  await copy.check()
  copy.logIn(7)
  assert.deepEqual(copy.done, ['logged out'])
  assert.deepEqual(Object.keys(copy.settings.getSync('desktopDevice') as object).sort(), ['isCopy', 'machine', 'ownClass'])
  const later = start('B')
  await later.check()
  later.logIn(8)
  later.logIn(7)
  assert.deepEqual(later.done, ['new names'])
})

test('a class that has logged in before the mainboard’s number came stays, though the client is killed in between', async (context) => {
  const start = createDisk(context)
  const original = start('A')
  original.logIn(7)
  await original.check()

  start('B').logIn(8)
  // The mainboard's number could not be read this time.
  const unread = start('')
  await unread.check()
  assert.deepEqual(unread.done, [])
  const copy = start('B')
  await copy.check()
  assert.deepEqual([copy.done, copy.classId()], [['new device', 'reconnects', 'new names'], 8])
  const next = start('B')
  await next.check()
  assert.deepEqual(next.done, [])

  // And this disk is copied in its turn.
  const another = start('C')
  await another.check()
  assert.deepEqual(another.done, ['logged out'])
})

test('where mainboards have no numbers, whoever sets the PC up says that it is a copy', async (context) => {
  for (const [classesBefore, next] of [
    [[7], 8],
    // Copied before anybody had logged in, and used by its own class until somebody noticed.
    [[7], 7],
    // Copied with class 7 on the disk.
    [[7, 8], 8],
  ] as const) {
    const start = createDisk(context)
    const before = start('')
    for (const classId of classesBefore) before.logIn(classId)
    await before.check()
    const copy = start('')
    copy.takeForCopy()
    assert.equal(copy.classId(), undefined)
    copy.logIn(next)
    await copy.check()
    assert.deepEqual([copy.done, copy.classId()], [['new names'], next])
  }
})
