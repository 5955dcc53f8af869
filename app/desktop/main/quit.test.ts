import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createQuitSequence } from './quit'

test('the desktop is given back before the services stop, and only once', async () => {
  const told: string[] = []
  let finish = () => {}
  const sequence = createQuitSequence({
    quit: () => told.push('quit again'),
    restores: [
      () => undefined,
      () => {
        throw new Error('broken')
      },
      () => new Promise<void>((resolve) => (finish = resolve)),
      () => Promise.reject(new Error('no desktop')),
    ],
    cleanUps: [
      () => {
        told.push('first')
        throw new Error('broken')
      },
      () => told.push('second'),
    ],
  })
  const notice = () => sequence.onNotice({ preventDefault: () => told.push('held back') })

  notice()
  notice()
  assert.equal(sequence.isQuiting(), true)
  assert.deepEqual(told, ['held back', 'held back'])

  finish()
  await new Promise((resolve) => setImmediate(resolve))
  notice()
  assert.deepEqual(told.slice(2), ['quit again', 'first', 'second'])
})

test('with nothing to give back, quitting goes straight on', () => {
  const told: string[] = []
  const sequence = createQuitSequence({ quit: () => {}, restores: [() => undefined], cleanUps: [() => told.push('stopped')] })
  sequence.onNotice({ preventDefault: () => told.push('held back') })
  assert.deepEqual(told, ['stopped'])
})
