import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import { createTaskbarController } from './app-lock-taskbar'

function open(obeys: (visible: boolean) => boolean = () => true, wasHidden = false) {
  const clock = createFakeClock()
  const applied: boolean[] = []
  const kept: boolean[] = []
  const taskbar = createTaskbarController({
    clock,
    wasHidden,
    keepHidden: (isHidden) => void kept.push(isHidden),
    async apply(visible) {
      applied.push(visible)
      await new Promise<void>((resolve) => void clock.after(100, resolve))
      return obeys(visible)
    },
  })
  return { clock, applied, kept, taskbar }
}

test('the last word about the taskbar counts, and an older one does not come after it', async () => {
  const { clock, applied, taskbar } = open()
  void taskbar.hide()
  void taskbar.restore()
  taskbar.hideLater(() => assert.fail('nobody wants it hidden any more'))
  await clock.advance(1000)
  assert.equal(applied.at(-1), true)
  assert.equal(taskbar.ownsTaskbar(), false)

  let again = 0
  void taskbar.hide()
  taskbar.hideLater(() => again++)
  await clock.advance(1000)
  assert.deepEqual([applied.at(-1), taskbar.ownsTaskbar(), again], [false, true, 1])
})

test('a taskbar that does not obey is told three times', async () => {
  const { clock, applied, taskbar } = open((visible) => !visible)
  void taskbar.hide()
  const shown = taskbar.restore()
  await clock.advance(5000)
  assert.deepEqual([applied, await shown, taskbar.ownsTaskbar()], [[true, true, true], false, true])
})

test('the taskbar that a killed client has left hidden is shown at the next start', async () => {
  const killed = open()
  void killed.taskbar.hide()
  await killed.clock.advance(1000)
  assert.deepEqual(killed.kept, [true])

  const next = open(undefined, true)
  void next.taskbar.restore()
  await next.clock.advance(1000)
  assert.deepEqual([next.applied, next.kept], [[true], [false]])
})
