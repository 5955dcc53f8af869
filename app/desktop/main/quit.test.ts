import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createQuitSequence } from './quit'

test('the desktop is given back before the services stop, and only once', async () => {
  const told: string[] = []
  const { restoreAtQuit, stopAtQuit, ...sequence } = createQuitSequence({ quit: () => told.push('quit again') })
  let finish = () => {}
  restoreAtQuit(() => undefined)
  restoreAtQuit(() => {
    throw new Error('broken')
  })
  restoreAtQuit(() => new Promise<void>((resolve) => (finish = resolve)))
  restoreAtQuit(() => Promise.reject(new Error('no desktop')))
  stopAtQuit(() => told.push('what stood first'))
  stopAtQuit(() => {
    told.push('what stands on it')
    throw new Error('broken')
  })
  const notice = () => sequence.onNotice({ preventDefault: () => told.push('held back') })

  notice()
  notice()
  assert.equal(sequence.isQuiting(), true)
  assert.deepEqual(told, ['held back', 'held back'])

  finish()
  await new Promise((resolve) => setImmediate(resolve))
  notice()
  assert.deepEqual(told.slice(2), ['quit again', 'what stands on it', 'what stood first'])
})

test('with nothing to give back, quitting goes straight on', () => {
  const told: string[] = []
  const sequence = createQuitSequence({ quit: () => {} })
  sequence.restoreAtQuit(() => undefined)
  sequence.stopAtQuit(() => told.push('stopped'))
  sequence.onNotice({ preventDefault: () => told.push('held back') })
  assert.deepEqual(told, ['stopped'])
})
