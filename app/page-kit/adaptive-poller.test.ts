import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeClock } from '../../test/fake-clock'
import { createAdaptivePoller } from './adaptive-poller'

function startPoller() {
  const clock = createFakeClock()
  const undo: (() => void)[] = []
  const state = { active: true, reads: [] as number[], errors: 0, finish: () => {} }
  const poller = createAdaptivePoller({
    run: () =>
      new Promise<void>((resolve, reject) => {
        state.reads.push(clock.now())
        state.finish = resolve
        if (state.reads.length === 1) reject(new Error('the first read fails'))
      }),
    isActive: () => state.active,
    delay: () => 800,
    onError: () => state.errors++,
    timers: { setTimeout: (run, ms) => undo.push(clock.after(ms, run)) - 1, clearTimeout: (timer) => undo[timer]?.() },
  })
  return { clock, state, poller }
}

test('reads follow each other and never overlap, whatever fails or asks meanwhile', async () => {
  const { clock, state, poller } = startPoller()
  poller.start(true)
  assert.deepEqual(state.reads, [])
  await clock.advance(0)
  await clock.advance(800)
  assert.deepEqual([state.reads, state.errors], [[0, 800], 1])

  poller.refresh(true)
  await clock.advance(5000)
  assert.equal(clock.waiting(), 0)
  state.finish()
  await clock.advance(800)
  assert.deepEqual(state.reads, [0, 800, 6600])
})

test('no timer runs while nobody looks or after the stop', async () => {
  const { clock, state, poller } = startPoller()
  state.active = false
  poller.start(true)
  assert.equal(clock.waiting(), 0)
  state.active = true
  poller.refresh(true)
  await clock.advance(0)
  assert.equal(state.reads.length, 1)

  poller.stop()
  poller.refresh(true)
  assert.equal(clock.waiting(), 0)
})
