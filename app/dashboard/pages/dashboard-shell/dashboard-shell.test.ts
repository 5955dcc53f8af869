import assert from 'node:assert/strict'
import { test } from 'node:test'
import { brandingLines } from './branding'
import { connectionLine } from './connection-line'
import { updateSteps } from './update-steps'

test('an update says how far it is, whatever numbers come', () => {
  const shown = (progress: object) => {
    const { message, progress: percent } = updateSteps['download-progress'](progress)
    return `${message} ${percent}%`
  }
  assert.equal(shown({ percent: 37.6, bytesPerSecond: 1_572_864 }), '更新包正在下载 · 1.5 MB/s 38%')
  assert.equal(shown({ percent: 120, bytesPerSecond: 0 }), '更新包正在下载 100%')
  assert.equal(shown({}), '更新包正在下载 0%')
  assert.equal(updateSteps['update-error']('').message, '更新失败')
})

test('the client names itself once, with its version', () => {
  const branding = { baseName: 'Tavrel', editionName: '校园版', displayName: '', footerLines: [], version: ' v2.1.1 ', websiteUrl: '' }
  assert.deepEqual(brandingLines(branding), { name: 'Tavrel', edition: '校园版', version: 'V2.1.1' })
  const named = { ...branding, footerLines: ['教室端', '专业版 · V2.1.1'] }
  assert.deepEqual(brandingLines(named), { name: '教室端', edition: '专业版', version: 'V2.1.1' })
  assert.equal(brandingLines({ ...branding, version: '' }).version, '版本号暂未读取')
})

test('a refused PC hears what to do about it', () => {
  const line = (status: object) => connectionLine(status).text
  assert.equal(line({ state: 'connected' }), '已连接服务器')
  assert.equal(line({ state: 'verifying', authenticated: false }), '正在验证教室设备')
  assert.equal(line({}), '未连接服务器')
  assert.match(line({ state: 'disconnected', registration: { message: '', statusCode: 403 } }), /请由班主任扫码/)
})
