import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createCodeGate } from './code-gate'

const [ONE, OTHER] = [['HW222222222222'], ['HW333333333333']]

test('one code at a time goes to the school; one that stays in front of the camera is sent again only after a while', async ({ mock }) => {
  mock.timers.enable({ apis: ['setTimeout'] })
  mock.method(console, 'info', () => {})
  const sent: string[][] = []
  let answer = () => {}
  const rested = mock.fn()
  const take = createCodeGate({
    rested,
    doubled: () => {},
    send(code) {
      sent.push([code])
      return new Promise<void>((resolve) => {
        answer = resolve
      })
    },
  })
  const taken = take(ONE)
  await take(OTHER)
  await take(ONE)
  assert.deepEqual(sent, [ONE])

  answer()
  await taken
  await take(OTHER)
  mock.timers.tick(1000)
  assert.equal(rested.mock.callCount(), 1)
  await take(ONE)
  assert.deepEqual(sent, [ONE])
  mock.timers.tick(2000)
  void take(ONE)
  assert.deepEqual(sent, [ONE, ONE])
})

test('a code that does not belong to homework is not sent, and holds up no other', async ({ mock }) => {
  mock.timers.enable({ apis: ['setTimeout'] })
  const noted = mock.method(console, 'info', () => {})
  const send = mock.fn(async () => {})
  const take = createCodeGate({ send, rested: () => {}, doubled: () => {} })
  await take(['https://school.test'])
  await take(['https://school.test'])
  await take(ONE)
  assert.deepEqual([noted.mock.callCount(), send.mock.callCount()], [1, 1])
})

test('of two sheets in one picture neither is handed in, until one is gone', async ({ mock }) => {
  mock.timers.enable({ apis: ['setTimeout'] })
  const send = mock.fn(async (_code: string) => {})
  const doubled = mock.fn((_isDoubled: boolean) => {})
  const take = createCodeGate({ send, rested: () => {}, doubled })
  await take([...ONE, ...OTHER])
  mock.timers.tick(1500)
  // One of the two is not read in this picture, nor in the next.
  await take(OTHER)
  await take([...OTHER, ...ONE])
  mock.timers.tick(1500)
  await take(ONE)
  assert.equal(send.mock.callCount(), 0)
  mock.timers.tick(500)
  await take([...ONE, 'https://books.example/3'])
  assert.deepEqual(
    [send.mock.calls, doubled.mock.calls].map((calls) => calls.map(({ arguments: [said] }) => said)),
    [ONE, [true, false]],
  )
})
