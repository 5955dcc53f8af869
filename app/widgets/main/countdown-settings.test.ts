import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Settings } from '../../desktop/main/settings'
import { chinaMoment } from '../../desktop/shared/china-time'
import { createCountdownSettings } from './countdown-settings'

test('the progress begins with its target, and goes on after a restart', () => {
  const pc = classroomPc()
  const begun = pc.countdown().read().progressStartedAt
  pc.now += 5000
  assert.equal(pc.countdown().read().progressStartedAt, begun)
  pc.countdown().save({ type: 'gaokao' })
  assert.equal(pc.countdown().read().progressStartedAt, pc.now)

  // The exam's first day has come: the next one is counted down to.
  pc.now = chinaMoment('2026-06-07', '09:00')
  const { gaokaoDate, progressStartedAt } = pc.countdown().read()
  assert.deepEqual([gaokaoDate, progressStartedAt], ['2027-06-07T09:00', pc.now])
})

test('a save writes only what was edited, and nothing at all if the countdown has no valid day', () => {
  const pc = classroomPc({ gaokaoExamDate: '2026-06-08', examCountdownTheme: 'ocean' })
  const countdown = pc.countdown()
  countdown.read()
  const before = structuredClone(pc.stored)
  assert.deepEqual(countdown.save({ type: 'custom', customLabel: '运动会', customDate: '2026-02-30T09:00' }), {
    success: false,
    message: '请填写倒计时事项的日期和时间。',
  })
  assert.deepEqual(pc.stored, before)

  const outcome = countdown.save({ enabled: true, zhongkaoDate: '', customLabel: ' 运动会 ', nonsense: 1 })
  assert.ok(outcome.success)
  assert.deepEqual([outcome.data.zhongkaoDate, outcome.data.customLabel, outcome.data.theme], ['2026-06-30T08:30', '运动会', 'ocean'])
  assert.deepEqual(pc.stored, { ...before, enableExamCountdown: true, zhongkaoExamDate: '2026-06-30T08:30', customExamLabel: '运动会' })
})

test('the countdown is there even if the disk is full', () => {
  const pc = classroomPc()
  pc.full = true
  assert.deepEqual([pc.countdown().read().type, pc.countdown().read().progressStartedAt], ['zhongkao', pc.now])
  assert.throws(() => pc.countdown().save({ theme: 'ocean' }))
})

function classroomPc(stored: Record<string, unknown> = {}) {
  const pc = { stored, now: chinaMoment('2026-03-01', '08:00'), full: false, countdown }
  const settings: Settings = {
    get: ({ key, read }) => read(pc.stored[key]),
    set: ({ key }, value) => settings.setSync(key, value),
    getSync: (key = '') => pc.stored[key],
    hasSync: (key) => key in pc.stored,
    setSync(key, value) {
      if (pc.full) throw new Error('ENOSPC')
      pc.stored[key] = value
    },
    unsetSync: () => assert.fail(),
  }
  function countdown() {
    return createCountdownSettings({ settings, clock: { now: () => pc.now } })
  }
  return pc
}
