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

test('of two sheets in one picture neither is handed in, until one is gone for a second', async ({ mock }) => {
  let now = 0
  mock.method(performance, 'now', () => now)
  mock.timers.enable({ apis: ['setTimeout'] })
  const send = mock.fn(async (_code: string) => {})
  const doubled = mock.fn((_isDoubled: boolean) => {})
  const take = createCodeGate({ send, rested: () => {}, doubled })
  const see = (at: number, ...codes: string[][]) => {
    now = at
    return take(codes.flat())
  }
  await see(0, ONE, OTHER)
  // One of the two is not read in this picture, and neither in the next.
  await see(900, OTHER)
  await see(950)
  // Two that are hard to read are not seen again for a while.
  await see(2900)
  await see(3000, OTHER, ONE)
  await see(3900, ONE)
  assert.deepEqual([send.mock.callCount(), doubled.mock.callCount()], [0, 1])
  await see(4000, ONE, ['https://books.example/3'])
  mock.timers.tick(1000)
  // Both are taken away.
  await see(7000, ONE, OTHER)
  await see(10_000)
  assert.deepEqual(
    [send.mock.calls, doubled.mock.calls].map((calls) => calls.map(({ arguments: [said] }) => said)),
    [ONE, [true, false, true, false]],
  )
})
