import assert from 'node:assert/strict'
import { test } from 'node:test'
import { browserPlaces } from './chromium.mjs'

test('Chrome and Edge are looked for where Windows and macOS install them', () => {
  const windows = browserPlaces('win32', {
    ProgramFiles: 'C:\\Program Files',
    'ProgramFiles(x86)': 'C:\\Program Files (x86)',
    LOCALAPPDATA: 'C:\\Users\\li\\AppData\\Local',
  })
  assert.ok(windows.includes('C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe'))
  assert.ok(windows.includes('C:\\Users\\li\\AppData\\Local\\Google\\Chrome\\Application\\chrome.exe'))
  assert.ok(windows.includes('C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe'))

  const mac = browserPlaces('darwin', { PATH: '/usr/local/bin' }, '/Users/li')
  assert.equal(mac[0], '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome')
  assert.ok(mac.includes('/Users/li/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge'))
  assert.ok(mac.includes('/usr/local/bin/chromium'))
})
