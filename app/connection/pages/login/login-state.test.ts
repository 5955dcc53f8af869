import assert from 'node:assert/strict'
import { test } from 'node:test'
import { qrProgress, remembersPassPhrase, versionBadge } from './login-state'

test('the version badge has one V, whatever the build calls itself', () => {
  const badges = { '2.1.1': 'V2.1.1', 'v2.1.1': 'V2.1.1', ' V 2.1.1-1 ': 'V2.1.1-1', '': 'V1.2.6', v: 'V1.2.6' }
  for (const [version, badge] of Object.entries(badges)) assert.equal(versionBadge(version), badge)
})

test('only a choice of the user’s own keeps the pass phrase from being remembered', () => {
  assert.equal(remembersPassPhrase(null, false), true)
  assert.equal(remembersPassPhrase('false', false), true)
  assert.equal(remembersPassPhrase('false', true), false)
  assert.equal(remembersPassPhrase('true', true), true)
})

test('a scan is followed until it has ended', () => {
  const ends = { success: false, confirmed: false, select_class: false, expired: true, cancelled: true, error: true }
  for (const [status, offersNewCode] of Object.entries(ends)) {
    const { ended, cover } = qrProgress({ status }) ?? {}
    assert.deepEqual([ended, !!cover], [true, offersNewCode], status)
  }
  assert.equal(qrProgress({ status: 'scanned' })?.ended, undefined)
  assert.equal(qrProgress({ status: 'pending' }), undefined)
  assert.equal(qrProgress({ status: 'error', message: '未找到管理的班级' })?.text, '未找到管理的班级')
})
