import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeConnection } from '../../../test/fake-connection'
import { createTestFolder } from '../../../test/test-folder'

const AUTH = { classId: 7, token: 'phrase', loginTime: '2026-09-01T00:00:00.000Z' }

test('an update with another server address hides nothing, and the school’s word joins both for all its classes', (context) => {
  const userData = createTestFolder(context)
  /** The client that an update brought, at the school's address of then, with what the last one left on the disk. */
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
