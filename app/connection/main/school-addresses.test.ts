import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createFakeConnection } from '../../../test/fake-connection'
import { createTestFolder } from '../../../test/test-folder'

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
