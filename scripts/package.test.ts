import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readRuntimeIdentity } from '../app/desktop/main/runtime-identity'
import { whatIsMissing } from './package'

test('whoever packs a client that could not find its school is told', () => {
  const own = { serverUrl: 'https://class.school.cn', gatewayUrl: 'wss://class.school.cn/ws', updateSigningKey: 'key' }
  const warned = (changed: object) =>
    whatIsMissing(readRuntimeIdentity({ manifest: { desktopRuntime: { ...own, ...changed } }, environment: {} })).map(
      (warning) => /desktopRuntime\.(\w+)/.exec(warning)?.[1],
    )
  assert.deepEqual(warned({}), [])
  assert.deepEqual(warned({ serverUrl: 'https://school.tavrel.example', updateSigningKey: '' }), ['serverUrl', 'updateSigningKey'])
  assert.deepEqual(warned({ gatewayUrl: 'wss://school.tavrel.example:8443/ws' }), ['serverUrl'])
  assert.deepEqual(warned({ updateSigningKey: '', disableUpdates: true }), [])
})
