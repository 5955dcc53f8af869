import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import type { Outcome } from '../../desktop/shared/outcome'
import type { RemoteShutdownPlan, ShutdownConfirmationPayload } from '../shared/shutdown'
import { createShutdownCountdown } from './shutdown-countdown'

const plan: RemoteShutdownPlan = { id: 'plan', shutdownAt: 0, scope: '7', createdAt: 0 }

function open({ shutDown = { success: true } as Outcome } = {}) {
  const clock = createFakeClock(1_000_000)
  const now = { scope: '7', current: true }
  const shown: ShutdownConfirmationPayload[] = []
  const done = { shutdowns: 0, told: 0 }
  const countdown = createShutdownCountdown({
    clock,
    getScope: () => now.scope,
    isCurrent: () => now.current,
    publish: (state) => shown.push(state),
    onChange() {},
    tellSchool: () => void done.told++,
    async shutDown() {
      done.shutdowns++
      return shutDown
    },
  })
  return { clock, now, shown, done, countdown, last: () => shown.at(-1) }
}

test('the PC is shut down after two minutes that everybody can see', async () => {
  const { clock, shown, done, countdown, last } = open({ shutDown: { success: false, message: '拒绝访问' } })
  countdown.scheduleShutdownConfirmation(plan)
  await clock.advance(10_000)
  assert.deepEqual(
    shown.map(({ remainingSeconds }) => remainingSeconds),
    [120, 119, 118, 117, 116, 115, 114, 113, 112, 111, 110],
  )
  const again = countdown.scheduleShutdownConfirmation()
  assert.match(again.message ?? '', /重新开始/)
  // Somebody sets the PC's clock meanwhile.
  clock.set(-3_600_000)
  await clock.advance(119_000)
  assert.equal(done.shutdowns, 0)
  await clock.advance(1000)
  assert.equal(done.shutdowns, 1)
  assert.equal(last()?.phase, 'error')
  assert.equal(last()?.message, '拒绝访问')
})

test('a PC that stays on all the same can be used again', async () => {
  const { clock, countdown, last } = open()
  countdown.scheduleShutdownConfirmation()
  await clock.advance(120_000)
  assert.equal(last()?.phase, 'executing')
  await clock.advance(180_000)
  assert.equal(last()?.phase, 'error')
})

test('nothing shuts a PC down that somebody wants to keep, or that has changed hands', async () => {
  const cases: [what: string, change: (opened: ReturnType<typeof open>) => void, reason: string][] = [
    ['a child has pressed cancel', ({ countdown }) => countdown.cancelPendingShutdownConfirmation(), 'cancelled_by_user'],
    ['another class has logged in', ({ now }) => void (now.scope = '8'), 'class_changed'],
    ['the plan was replaced', ({ now }) => void (now.current = false), 'expired_or_changed'],
  ]
  for (const [what, change, reason] of cases) {
    const opened = open()
    opened.countdown.scheduleShutdownConfirmation(plan)
    await opened.clock.advance(60_000)
    change(opened)
    await opened.clock.advance(120_000)
    assert.deepEqual(
      [opened.done.shutdowns, opened.last()?.phase, opened.last()?.reason, opened.done.told],
      [0, 'cancelled', reason, 1],
      what,
    )
  }
  const { now, countdown } = open()
  assert.equal(countdown.cancelPendingShutdownConfirmation().message, '当前没有待确认的关机操作')
  now.scope = '8'
  assert.equal(countdown.scheduleShutdownConfirmation(plan).message, '关机计划的班级或版本已变更')
})
