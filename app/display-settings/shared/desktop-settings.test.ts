import assert from 'node:assert/strict'
import { test } from 'node:test'
import { bigTextDisplayText } from './big-text'
import { MODULES } from './desktop-modules'
import { normalizeSettings, pageMode } from './desktop-settings'

test('settings that nobody made, or that are broken, are the defaults', () => {
  const defaults = normalizeSettings()
  assert.deepEqual(
    MODULES.filter(({ id }) => !defaults.modules[id]).map(({ id }) => id),
    ['seats', 'missingHomework', 'schoolRanking', 'countdown', 'cadres', 'quote', 'bigText'],
  )
  assert.deepEqual(defaults.customLayout, { version: 4, items: {} })
  assert.equal(defaults.iconGutter, 40)

  const broken = Object.fromEntries(Object.keys(defaults).map((field) => [field, { items: 7, presets: 'x' }]))
  for (const raw of [null, 'text', 7, [], broken, Object.fromEntries(Object.keys(defaults).map((field) => [field, null]))])
    assert.deepEqual(normalizeSettings(raw), defaults)
})

test('stored settings are kept within what the wallpaper can show', () => {
  const cases: [stored: object, read: object][] = [
    [
      { theme: 'blackboard', backgroundColor: ' #AbCdEf ', textColor: 'navy' },
      { theme: 'blackboard', backgroundColor: '#abcdef', textColor: '#ffffff' },
    ],
    [{ backgroundOpacity: '' }, { backgroundOpacity: 90 }],
    [{ backgroundOpacity: '0' }, { backgroundOpacity: 0 }],
    [{ fontScalePercent: 82 }, { fontScalePercent: 80 }],
    [{ fontScalePercent: 127.5 }, { fontScalePercent: 130 }],
    [{ fontScalePercent: 131 }, { fontScalePercent: 100 }],
    [
      { layoutVersion: 1, iconGutter: 25 },
      { iconGutter: 40, layoutVersion: 2 },
    ],
    [{ layoutVersion: 2, iconGutter: 25 }, { iconGutter: 25 }],
    [{ layoutVersion: 2, iconGutter: 75 }, { iconGutter: 60 }],
    [{ academicWeekStartDate: '2025-02-30' }, { academicWeekStartDate: '' }],
    [
      { academicWeekStartDate: '2025-02-17', academicWeekStartsOn: '1' },
      { academicWeekStartDate: '2025-02-17', academicWeekStartsOn: 1 },
    ],
    [
      { noticeRetentionMinutes: 0, noticePageSeconds: -5 },
      { noticeRetentionMinutes: 60, noticePageSeconds: 10 },
    ],
    [
      { noticeRetentionMinutes: 20_000, rankingLimit: '7.9' },
      { noticeRetentionMinutes: 10_080, rankingLimit: 7 },
    ],
    [{ seatViewMode: 'class' }, { seatViewMode: 'teacher' }],
    [{ seatViewMode: 'class', seatViewModeVersion: 1 }, { seatViewMode: 'class' }],
    [{ sideModules: ['quote', 'duty', 'quote', 'seats'] }, { sideModules: ['quote', 'duty'] }],
    [{ sideModules: [] }, { sideModules: [] }],
    [{ pageModes: { homework: 'single', clock: 'single', duty: 'both' } }, { pageModes: { homework: 'single' } }],
  ]
  for (const [stored, read] of cases)
    assert.deepEqual({ ...normalizeSettings(stored), ...read }, normalizeSettings(stored), JSON.stringify(stored))

  const { modules } = normalizeSettings({ modules: { countdown: 'true', duty: false, unknown: true } })
  assert.deepEqual([modules.countdown, modules.duty, 'unknown' in modules], [false, false, false])
  assert.deepEqual(normalizeSettings(normalizeSettings({ layoutVersion: 2, iconGutter: 12.5 })).iconGutter, 12.5)
})

test('the slogan holds the chosen phrases in their order and at most 160 whole characters', () => {
  const { bigText } = normalizeSettings({
    bigText: { presets: ['放学排队', '入班即静', '别的'], text: `第一行\r\n${'😀'.repeat(200)}`, fontSize: 500 },
  })
  assert.equal(bigTextDisplayText(bigText), `入班即静\n放学排队\n第一行\n${'😀'.repeat(156)}`)
  assert.equal(bigText.fontSize, 144)
})

test('the timetable stays on one page where the teacher gave it its place', () => {
  assert.equal(pageMode({ layoutMode: 'custom' }, 'courses'), 'single')
  assert.equal(pageMode({ layoutMode: 'custom', pageModes: { courses: 'auto' } }, 'courses'), 'auto')
  assert.equal(pageMode({ layoutMode: 'custom' }, 'homework'), 'auto')
})
