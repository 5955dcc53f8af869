import assert from 'node:assert/strict'
import { cpSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join, resolve } from 'node:path'
import { test } from 'node:test'
import { readProgramVersion } from '../app/updates/main/program-version'
import { startClient } from '../scripts/client-process'
import { makePackage } from '../scripts/package'
import { openClassroom } from './classroom'
import { createTestFolder } from './test-folder'

const fromPackaging = createRequire(resolve('packaging/package.json'))
const { version } = createRequire(resolve('package.json'))('./package.json')

/** Lays a program in the place of Electron's, which cannot be had everywhere. This one is for Windows too, and has a version. */
function layElectron(folder: string) {
  mkdirSync(join(folder, 'locales'), { recursive: true })
  writeFileSync(join(folder, 'version'), '22.3.27')
  for (const language of ['zh-CN', 'en-US', 'de']) writeFileSync(join(folder, 'locales', `${language}.pak`), '')
  cpSync('packaging/node_modules/electron-winstaller/vendor/7z-x64.exe', join(folder, 'electron.exe'))
  return folder
}

test('a package is complete, and a class works with what is in it after the temporary folder was cleaned', async (context) => {
  const folder = createTestFolder(context)
  Object.assign(fromPackaging('builder-util').log, { stream: { write() {} } })
  await makePackage({ out: folder, onlyFolder: true, electron: layElectron(join(folder, 'electron')) })
  const program = join(folder, 'win-unpacked')
  assert.equal(await readProgramVersion(join(program, 'Tavrel.exe')), `${version}.0`)
  assert.deepEqual(readdirSync(join(program, 'locales')).sort(), ['en-US.pak', 'zh-CN.pak'])

  // Node.js reads no archives, so it lies here as a folder of the same name.
  const archive = join(program, 'resources', 'app.asar')
  const { extractAll } = fromPackaging('@electron/asar')
  extractAll(archive, `${archive}-read`)
  rmSync(archive)
  renameSync(`${archive}-read`, archive)

  const main = join(archive, 'start.js')
  const checked = startClient({ main, args: ['--v2-package-check'], environment: { XDG_CONFIG_HOME: folder, SCREEN_PORT: '0' } })
  assert.equal(await checked.ended, 0, checked.output())

  const temporary = join(folder, 'temporary')
  mkdirSync(temporary)
  const room = await openClassroom({ main, windows: true, environment: { TMPDIR: temporary } })
  const page = await room.page('login')
  for (const key of [...room.school.passPhrase, '登录']) await page.getByRole('button', { name: key, exact: true }).click()
  await room.school.connected()
  for (const name of readdirSync(temporary)) rmSync(join(temporary, name), { recursive: true })
  room.school.broadcasts.send({ content: '请同学们回到座位', displayMode: 'popup' })
  await (await room.page('popup')).getByText('请同学们回到座位').waitFor()
  assert.doesNotMatch(room.log(), /no icon/)
})
