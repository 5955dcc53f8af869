import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createFakeConnection } from '../../../test/fake-connection'
import { createTestFolder } from '../../../test/test-folder'
import type { AuthData } from '../shared/auth'
import { knownClasses } from '../shared/settings'

const AUTH = { classId: 7, token: 'phrase', loginTime: '2026-09-01T00:00:00.000Z' }

test('an update with another server address hides nothing, and the school’s word joins both for all its classes', (context) => {
  const userData = createTestFolder(context)
  /** Starts the client after an update that gave it this server address, with what the version before has left on the disk. */
  const start = (serverUrl: string) => {
    const connection = createFakeConnection(context, { userData, serverUrl })
    connection.readAuthData()
    return connection
  }
  const [old, next, last] = ['https://old.example', 'https://new.example', 'https://new.example:8443']
  const before = start(old)
  before.savedLogin.writeAuthData(AUTH)
  const [own, other] = [before.storageKey(7), before.storageKey(8)]

  // Killed before the school has answered, after the login was written anew.
  const offline = start(next)
  assert.equal(offline.storageKey('7'), own)
  offline.savedLogin.writeAuthData({ ...offline.readAuthData(), deviceUid: 'pc' })
  const updated = start(next)
  assert.deepEqual([updated.storageKey(7), updated.addressOf(7)], [own, `${old}:443`])
  assert.notEqual(updated.storageKey(8), other)
  assert.ok(updated.schoolAddresses().includes(old))

  updated.noteAccepted()
  updated.savedLogin.deleteAuthData()
  assert.deepEqual([updated.storageKey(7), updated.storageKey(8)], [own, other])
  const later = start(next)
  later.savedLogin.writeAuthData({ ...AUTH, classId: 8 })
  assert.equal(later.storageKey(8), other)

  const movedAgain = start(last)
  movedAgain.noteAccepted()
  movedAgain.savedLogin.deleteAuthData()
  assert.deepEqual([start(last).storageKey(7), start(old).storageKey(7)], [own, own])
})

test('a login of an earlier version, which does not name its server, finds its things where the PC was last registered', (context) => {
  const userData = createTestFolder(context)
  const start = (serverUrl: string) => createFakeConnection(context, { userData, serverUrl })
  const place = { schoolId: 12, deviceUid: 'pc' }
  const before = start('https://old.example')
  for (const [address, registeredAt] of [
    ['http://10.0.0.7:8080', 1],
    [before.server.getServerOrigin(), 2],
  ]) {
    before.settings.setSync(`desktopDevice.registration.v2.${address}.12.7.pc`, { deviceId: '1', registeredAt })
  }
  for (const server of ['https://old.example', 'https://new.example']) {
    writeFileSync(join(userData, 'auth.json'), JSON.stringify({ ...AUTH, ...place }))
    for (const _start of [1, 2]) {
      const updated = start(server)
      updated.readAuthData()
      assert.equal(updated.storageKey(7), before.storageKey(7), server)
    }
  }
})

test('a class of the same number at another address is another class, unless the school has accepted the login that was there', (context) => {
  const userData = createTestFolder(context)
  const before = createFakeConnection(context, { userData, serverUrl: 'https://old.example', auth: AUTH })
  const moved = createFakeConnection(context, { userData, serverUrl: 'https://new.example' })
  moved.readAuthData()
  moved.savedLogin.deleteAuthData()
  moved.savedLogin.writeAuthData({ ...AUTH, token: 'another phrase' })
  moved.noteAccepted()
  assert.notEqual(moved.storageKey(7), before.storageKey(7))
})

test('after a move, a class whose old login is gone gets its things by its pass phrase, and nobody loses what came since', (context) => {
  const userData = createTestFolder(context)
  /** Starts the client with this server; a login is a new one of a class, or else the saved one goes on. */
  const start = (serverUrl: string, given?: AuthData) => {
    const connection = createFakeConnection(context, { userData, serverUrl })
    if (given) connection.savedLogin.writeAuthData(connection.findKept(given))
    const auth = connection.readAuthData()
    if (auth) connection.noteClass(auth)
    return connection
  }
  const [old, next] = ['https://old.example', 'https://new.example']
  const ofClass = (classId: number, token = `phrase ${classId}`) => ({ ...AUTH, classId, token })
  const byPhone = { ...ofClass(9, 'session of a teacher'), loginMethod: 'qr', classToken: 'phrase 9' } as const
  const before = new Map([7, 8, 9, 10].map((classId) => [classId, start(old, ofClass(classId)).storageKey(classId)]))
  assert.doesNotMatch(JSON.stringify(start(old).settings.getSync()), /phrase/)
  // Whoever opens what is kept of a phrase and tries all that it may be must find too many.
  const { settings, protectedText } = start(old)
  const mark = protectedText.unprotect(Object.values(settings.get(knownClasses))[0]?.[7] ?? '')
  const digests = Array.from({ length: 50_000 }, (_, digits) => createHash('sha256').update(`${digits}`).digest('hex'))
  assert.ok(mark && digests.filter((digest) => digest.startsWith(mark)).length > 1, mark)

  // Refused at the new address: the class logs out. Another one, whose pass phrase is new, is there first.
  start(next).savedLogin.deleteAuthData()
  const newcomer = start(next, ofClass(8, 'new phrase'))
  newcomer.noteAccepted()
  const since = newcomer.storageKey(8)
  assert.notEqual(since, before.get(8))
  for (const auth of [ofClass(7), byPhone, ofClass(7)]) {
    const again = start(next, auth)
    again.noteAccepted()
    assert.equal(again.storageKey(auth.classId), before.get(auth.classId))
  }
  assert.equal(start(next, ofClass(8)).storageKey(8), since)
  assert.notEqual(start(next, ofClass(10, 'phrase 7')).storageKey(10), before.get(10))

  // Without anybody there before, the school's word counts for all its classes, whatever their pass phrases are by then.
  const last = start('https://last.example', ofClass(7))
  last.noteAccepted()
  assert.equal(last.storageKey(7), before.get(7))
  assert.equal(start('https://last.example', ofClass(9, 'new phrase')).storageKey(9), before.get(9))
})
