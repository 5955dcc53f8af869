import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { test } from 'node:test'
import { createFakeConnection } from '../../../test/fake-connection'
import { createClassCodes } from './class-code'

test('a class keeps the code that its boards know, whatever number its school gets later', (context) => {
  const auth = { classId: 7, className: '三年级二班', schoolId: 12, token: 't' }
  const { savedLogin, server, ...connection } = createFakeConnection(context, { auth })
  const scope = () => createClassCodes({ ...connection, connection })()
  const first = scope()
  const text = `${server.getDesktopServerBaseUrl()}|12|7`
  assert.equal(first?.key, createHash('sha256').update(text).digest('hex').slice(0, 24))
  savedLogin.writeAuthData({ ...auth, schoolId: 13 })
  assert.deepEqual([scope()?.key, scope()?.schoolId], [first?.key, '13'])
  savedLogin.writeAuthData({ ...auth, classId: 8 })
  assert.notEqual(scope()?.key, first?.key)
  savedLogin.deleteAuthData()
  assert.equal(scope(), null)
})
