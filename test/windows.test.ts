/*
 * Tests how Windows-facing code behaves when the test itself plays the system programs it starts.
 * Two tests open a whole classroom and act through its pages; the other two use the played
 * programs directly, by file path and through a wrapped child_process. Played programs keep a
 * record of their calls, which the assertions read afterwards.
 */
import assert from 'node:assert/strict'
import childProcess from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { runCommand } from '../app/desktop/main/run-command'
import { playPrograms } from '../browser-shell/main/played-programs'
import { openClassroom } from './classroom'
import { openPrograms } from './programs'
import { createTestFolder } from './test-folder'

test("on a PC with Windows the client speaks with Windows' own voices", async () => {
  const room = await openClassroom({ windows: true })
  const page = await room.page('login')
  await page.evaluate(() => desktop.tell('tts-speak', { requestId: 'one', text: '上课了' }))
  // The text is expected in an environment variable, so it needs no quoting inside the script.
  const { environment } = await room.programs.whenTold('powershell', ({ script }) => script.includes('.Speak('))
  assert.equal(environment.SPEECH_TEXT, '上课了')
})

test('a program that lives on answers line by line, and fails as it is told', async (context) => {
  const programs = await openPrograms(createTestFolder(context))
  context.after(programs.close)
  // A non-ASCII character and embedded double quotes show that arguments arrive unaltered.
  const run = (program: string, input = '') => runCommand(join(programs.folder, program), ['一', '"2"'], { input, timeoutMs: 10_000 })

  programs.answer('wmic', async function* ({ lines }) {
    for await (const line of lines()) yield `${line}!\n`
  })
  assert.equal((await run('wmic', 'probe\nprobe\n')).output.toString(), 'probe!\nprobe!\n')
  const [call] = programs.told('wmic')
  assert.deepEqual([call?.args, call?.input], [['一', '"2"'], 'probe\nprobe\n'])

  // No answer is set here for reg.exe, yet it must exit with an error.
  const { code, errors } = await run('reg.exe')
  assert.equal(code, 1)
  assert.match(errors.toString(), /unable to find/)
})

test('a program is played wherever it lies, and one that nobody plays never runs', async (context) => {
  const folder = createTestFolder(context)
  const programs = await openPrograms(folder)
  context.after(programs.close)
  const { spawn } = playPrograms(childProcess, programs.folder)

  const [code] = await once(spawn('C:\\Windows\\System32\\shutdown.exe', ['/s']), 'close')
  assert.deepEqual([code, programs.told('shutdown').map(({ args }) => args)], [0, [['/s']]])

  const touched = join(folder, 'touched')
  // Node really exists at this path, so ENOENT shows the call was stopped; once() rejects when the
  // child emits 'error'.
  await assert.rejects(once(spawn(process.execPath, ['-e', `fs.writeFileSync(${JSON.stringify(touched)}, '')`]), 'close'), /ENOENT/)
  assert.ok(!existsSync(touched))
})

test('where windows cannot be transparent, none is black', async () => {
  const room = await openClassroom({ windows: true, loggedIn: true, environment: { BROWSER_SHELL_GLASS: 'off' } })
  await room.school.connected()
  room.school.broadcasts.send({ content: '请同学们回到座位', displayMode: 'popup' })
  await (await room.page('popup')).getByText('请同学们回到座位').waitFor()
  const grounds = await room.screen
    .locator('.window')
    .evaluateAll((windows) => windows.map((window) => getComputedStyle(window).backgroundColor))
  // An empty list would pass the next check without testing anything.
  assert.ok(grounds.length > 1)
  // The pattern also matches rgba(0, 0, 0, 0), the computed value of a transparent background.
  assert.deepEqual(
    grounds.filter((ground) => /^rgba?\(0, 0, 0/.test(ground)),
    [],
  )
})
