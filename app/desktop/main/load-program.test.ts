import assert from 'node:assert/strict'
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import { createTestFolder } from '../../../test/test-folder'
import { loadProgram } from './load-program'

test('what V8 has made of a program serves its next start, but no other program and no start after a failed one', async (context) => {
  const userData = createTestFolder(context)
  const file = join(userData, 'program.js')
  const isKept = () => existsSync(join(userData, 'compiled-program'))
  const start = (text: string) => {
    writeFileSync(file, `(function (exports) { exports.say = () => '${text}' })`)
    const clock = createFakeClock()
    const { say } = loadProgram(file, { userData }, clock) as { say: () => string }
    return {
      said: say(),
      async stands() {
        await clock.advance(20_000)
        while (!isKept()) await clock.settle()
      },
    }
  }
  const first = start('one')
  await first.stands()
  // The second program is as long as the first.
  const second = start('two')
  assert.deepEqual([first.said, second.said, isKept()], ['one', 'two', false])
  await second.stands()
  const third = start('two')
  assert.deepEqual([third.said, isKept()], ['two', false])
  await third.stands()
})
