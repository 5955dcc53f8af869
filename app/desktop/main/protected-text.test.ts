import assert from 'node:assert/strict'
import { statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createTestFolder } from '../../../test/test-folder'
import { createProtectedText } from './protected-text'

test('secrets come back only to who may read them, whatever protects them', (context) => {
  const folder = createTestFolder(context)
  const keyFile = join(folder, 'key')
  let isReady = true
  const open = (system: boolean) =>
    createProtectedText({
      isReady: () => isReady,
      keyFile,
      safeStorage: {
        isEncryptionAvailable: () => system,
        encryptString: (plain) => Buffer.from(plain).reverse(),
        decryptString(secret) {
          if (!system) throw new Error('not available')
          return Buffer.from(secret).reverse().toString()
        },
      },
    })

  const [bySystem, byFile] = [open(true).protect('abc'), open(false).protect('口令')]
  assert.equal(statSync(keyFile).mode & 0o777, 0o600)
  assert.ok(!Buffer.from(byFile.slice(byFile.lastIndexOf(':') + 1), 'base64').includes('口令'))
  assert.notEqual(open(false).protect('口令'), byFile)
  assert.deepEqual([bySystem, byFile, 'plain'].map(open(true).unprotect), ['abc', '口令', 'plain'])
  assert.equal(open(false).unprotect(bySystem), undefined)

  const changed = `${byFile.slice(0, -6)}AAAAA=`
  assert.equal(open(false).unprotect(changed), undefined)
  isReady = false
  assert.throws(() => open(true).unprotect(bySystem), /not ready/)
  isReady = true
  writeFileSync(keyFile, 'x'.repeat(32))
  assert.equal(open(false).unprotect(byFile), undefined)
})
