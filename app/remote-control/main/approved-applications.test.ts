import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { launchApprovedRemoteApplication, resolveApprovedRemoteApplication } from './approved-applications'

test('only programs of the table are started, from where they are installed', async () => {
  const environment = { ProgramFiles: '/programs', 'ProgramFiles(x86)': '/programs-x86' }
  const chrome = join('/programs', 'Google/Chrome/Application/chrome.exe')
  const found = (appId: string) => resolveApprovedRemoteApplication(appId, environment, (file) => file === chrome)
  assert.equal(found('browser')?.executable, chrome)
  assert.equal(found('dingtalk')?.executable, '')
  assert.deepEqual(found('camera')?.args, ['microsoft.windows.camera:'])
  for (const unknown of ['notepad', 'constructor', '']) assert.equal(found(unknown), undefined)

  const { message } = await launchApprovedRemoteApplication('wechat', environment)
  assert.equal(message, '本机未安装或未识别到微信')
})
