import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { type TestContext, test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import { createForegroundWindowProbe } from './foreground-window'

test('one program answers again and again, until nobody asks any more', async (context) => {
  const { clock, probe, launched } = open(context, `console.log('hello'); answer('{"pid":' + ++count + '}')`)
  const [one, same] = await Promise.all([probe.query(), probe.query()])
  assert.deepEqual([one, same], [{ pid: 1 }, { pid: 1 }])
  assert.deepEqual(await probe.query(), { pid: 2 })
  await clock.advance(15_000)
  assert.deepEqual(await probe.query(), { pid: 1 })
  probe.stop()
  await Promise.all(launched.map((program) => program.exitCode === null && !program.signalCode && once(program, 'exit')))
  assert.equal(launched.length, 2)
})

test('a program that fails is left alone for half a minute', async (context) => {
  const failures: [how: string, wait?: number][] = [
    [`answer('no JSON')`],
    [`process.stdout.write('x'.repeat(70_000))`],
    ['process.exit(1)'],
    ['', 6000],
  ]
  for (const [how, wait = 0] of failures) {
    const { clock, probe, launched } = open(context, how)
    const answer = probe.query()
    await clock.advance(wait)
    assert.equal(await answer, null, how)
    assert.equal(await probe.query(), null)
    assert.equal(launched.length, 1, how)
    await clock.advance(30_000)
    void probe.query()
    assert.equal(launched.length, 2, how)
  }
})

/** A real program that runs `act` at each question. */
function open(context: TestContext, act: string) {
  const clock = createFakeClock()
  const launched: ChildProcess[] = []
  const script = `let count = 0
    const answer = (text) => console.log('TVR_FOREGROUND:' + text)
    process.stdin.on('data', () => { ${act} })`
  const launch = () => {
    const program = spawn(process.execPath, ['-e', script], { stdio: ['pipe', 'pipe', 'ignore'] })
    launched.push(program)
    return program
  }
  const probe = createForegroundWindowProbe({ clock, launch })
  context.after(probe.stop)
  return { clock, probe, launched }
}
