import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createTimer } from './classroom-timer'

function started(seconds = 300) {
  let now = 0
  const timer = createTimer(() => now)
  const act = (action: string, more?: number) => timer.act({ action, seconds: more })
  assert.equal(act('start', seconds).success, true)
  const after = (ms: number) => {
    now += ms
    const { status, totalMs, remainingMs } = timer.snapshot()
    return [status, totalMs / 1000, remainingMs / 1000]
  }
  return { act, after }
}

test('a countdown rests, goes on and begins again', () => {
  const { act, after } = started()
  assert.deepEqual(after(100_000), ['running', 300, 200])
  act('pause')
  assert.deepEqual(after(500_000), ['paused', 300, 200])
  act('pause')
  act('resume')
  assert.deepEqual(after(50_000), ['running', 300, 150])
  act('restart')
  assert.deepEqual(after(300_000), ['finished', 300, 0])
  act('resume')
  assert.deepEqual(after(0), ['finished', 300, 0])
  act('settings')
  assert.deepEqual(after(1000), ['ready', 300, 300])
})

test('time is added to what is left, also when nothing is', () => {
  const { act, after } = started()
  act('add', 300)
  assert.deepEqual(after(100_000), ['running', 600, 500])
  act('pause')
  act('add', 60)
  assert.deepEqual(after(9000), ['paused', 660, 560])
  act('resume')
  after(560_000)
  act('add', 60)
  assert.deepEqual(after(0), ['running', 720, 60])
})

test('what cannot be counted is refused, and changes nothing', () => {
  const { act, after } = started(86_400)
  for (const [action, seconds, message] of [
    ['start', 0, '请输入1秒至24小时的时长'],
    ['start', 1.5, '请输入1秒至24小时的时长'],
    ['start', 86_401, '请输入1秒至24小时的时长'],
    ['add', 0, '请输入1秒至24小时的追加时长'],
    ['add', 1, '累计倒计时时长不能超过24小时'],
    ['explode', undefined, '倒计时操作无效'],
  ] as const)
    assert.deepEqual(act(action, seconds), { success: false, message })
  assert.deepEqual(after(0), ['running', 86_400, 86_400])
  act('settings')
  assert.deepEqual(act('add', 60), { success: false, message: '请先开始倒计时' })
})
