import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import { normalizeSettings } from '../../display-settings/shared/desktop-settings'
import { createBigTextPreview } from './big-text-preview'

const draft = { bigText: { text: '静心自习' }, layoutMode: 'custom', theme: 'blackboard' }

/** `isEnabled`: the class has a wallpaper anyway. */
function open({ platform = 'win32' as NodeJS.Platform, classId = 302 as number | null, isEnabled = true, attaches = true } = {}) {
  const clock = createFakeClock()
  const done: string[] = []
  let closing = () => {}
  const preview = createBigTextPreview({
    core: { clock, platform },
    connection: { classId: () => classId, readAuthData: () => ({ token: 'token' }) },
    surface: {
      isEnabled: () => isEnabled,
      isAttached: () => isEnabled && attaches,
      refresh: () => done.push('refresh') > 0,
      async sync() {
        done.push('sync')
        return attaches
      },
      async close() {
        done.push('close')
        closing()
      },
      on: (_name, listener) => void (closing = listener),
    },
  })
  return { preview, clock, done, close: () => closing() }
}

test('a draft is on the desktop for half a minute, and then what was there before', async () => {
  const saved = normalizeSettings({ displayMode: 'break_only' })
  for (const isEnabled of [true, false]) {
    const { preview, clock, done } = open({ isEnabled })
    assert.deepEqual(await preview.start(draft), { success: true, expiresAt: 30_000 })
    const { bigText, layoutMode, displayMode, theme, modules } = preview.over(saved)
    assert.deepEqual([bigText.text, layoutMode, displayMode, theme, modules.bigText], ['静心自习', 'custom', 'always', 'system', true])
    await clock.advance(30_000)
    assert.equal(preview.over(saved), saved)
    assert.deepEqual(done, isEnabled ? ['refresh', 'refresh'] : ['sync', 'close'])
  }
})

test('a newer draft has its own half minute', async () => {
  const { preview, clock } = open()
  await preview.start(draft)
  await clock.advance(20_000)
  await preview.start(draft)
  await clock.advance(20_000)
  assert.equal(preview.isRunning(), true)
  // An empty draft is refused, and the one that is shown stays.
  assert.deepEqual(await preview.start({}), { success: false, message: '请选择预设文字或输入自定义文字。' })
  assert.equal(preview.isRunning(), true)
})

test('a preview that nobody could see is refused, with the reason', async () => {
  const cases: [pc: Parameters<typeof open>[0], message: string][] = [
    [{ platform: 'linux' }, '本机桌面预览需要 Windows。'],
    [{ classId: null }, '请先登录并选择班级。'],
    [{ attaches: false, isEnabled: false }, '未能连接到 Windows 桌面，请在运行状态中检查动态壁纸。'],
  ]
  for (const [pc, message] of cases) {
    const { preview } = open(pc)
    assert.deepEqual(await preview.start(draft), { success: false, message })
    assert.equal(preview.isRunning(), false)
  }
  const { preview, close } = open({ isEnabled: false })
  const started = preview.start(draft)
  close()
  assert.deepEqual(await started, { success: false, message: '桌面预览已结束。' })
})
