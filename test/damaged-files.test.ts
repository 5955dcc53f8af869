import assert from 'node:assert/strict'
import { mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openClassroom } from './classroom'

/** Beside what every client has: folders of features that most classes begin to use later. */
const LATER = ['ai-assistant', 'attendance-confirmation', 'daily-practice', 'desktop-questions', 'hygiene-confirmation', 'local-recurring']
const LATER_TOO = [
  'local-recurring-media',
  'missing-homework',
  'registrations',
  'student-paper-records',
  'teacher-library',
  'teacher-papers',
]

/** Damages that keep the client from its own files, except for the login, without which there is no class. */
const damages = {
  'a folder stands in the place of each file': (folder: string) => {
    for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' })) {
      const path = join(folder, name)
      if (statSync(path).isFile()) replace(path, () => mkdirSync(join(path, 'in the way'), { recursive: true }))
    }
  },
  'a damaged file stands in the place of each folder, and nothing can be written': (folder: string) => {
    const names = new Set([...readdirSync(folder), ...LATER, ...LATER_TOO, 'wireless-quiz'])
    for (const name of names) {
      const path = join(folder, name)
      if (!statSync(path, { throwIfNoEntry: false })?.isFile()) replace(path, () => writeFileSync(path, '{"half":'))
      else mkdirSync(`${path}.tmp`)
    }
  },
}

function replace(path: string, put: () => void) {
  if (/auth\.json$|browser-shell/.test(path)) return
  rmSync(path, { recursive: true, force: true })
  put()
}

for (const [what, damage] of Object.entries(damages)) {
  test(`the class has its screen, its messages and its lock when ${what}`, async () => {
    const room = await openClassroom({ loggedIn: true, windows: true })
    const { broadcasts, remoteControl, connected } = room.school
    await connected()
    broadcasts.send({ content: '请开窗', displayMode: 'banner' })
    await (await room.page('banner')).getByText('请开窗').waitFor()

    await room.stop()
    damage(room.userData)
    await room.restart()
    broadcasts.send({ content: '请关窗', displayMode: 'fullscreen' })
    await (await room.page('fullscreen')).getByText('请关窗').waitFor()
    await broadcasts.acknowledged(remoteControl.lock('123456'))
    await room.page('app-lock')
    await room.page('dashboard-shell')
    assert.doesNotMatch(room.log(), /comes up without it|未处理的拒绝|未捕获的异常/)
  })
}
