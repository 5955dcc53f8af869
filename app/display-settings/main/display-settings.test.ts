import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Announcer } from '../../desktop/main/pushes'
import { createCompactSettings } from '../../desktop/main/settings'
import { normalizeWelcomeQuoteSettings, type WelcomeQuoteSettings } from '../shared/display-settings'
import { createDisplaySettings } from '.'

function open(stored: Record<string, unknown>) {
  let document: object = stored
  const settings = createCompactSettings({
    path: '/nowhere/settings.json',
    read: () => document,
    write(next) {
      document = next
    },
  })
  const changes: WelcomeQuoteSettings[] = []
  const announcer = { pushToEveryWindow: (_name: string, now: WelcomeQuoteSettings) => void changes.push(now) } as unknown as Announcer
  const display = createDisplaySettings({ settings, announcer })
  return { display, changes, stored: () => document as Record<string, unknown> }
}

test('a value that cannot be right counts as not set', () => {
  const cases: [field: keyof WelcomeQuoteSettings, given: unknown, read: unknown][] = [
    ['quoteLanguage', 'fr', 'auto'],
    ['customQuotes', '学而不厌', []],
    ['manualLatitude', 39.9, '39.9'],
    ['manualLocationName', { city: '深圳' }, ''],
    ['welcomeAutoSwitchEnabled', 'no', true],
    ['welcomeWallpaperMode', null, true],
    ['enableCourseDisplay', 'true', false],
    ['showWelcomeOnStartup', true, false],
  ]
  for (const [field, given, read] of cases) assert.deepEqual(normalizeWelcomeQuoteSettings({ [field]: given })[field], read, field)
  assert.equal(normalizeWelcomeQuoteSettings('damaged').dynamicDesktop.layoutMode, 'automatic')
})

test('the separate keys that older versions write count more than the record', () => {
  const { display } = open({
    welcomeQuoteSettings: { welcomeWallpaperMode: true, enableCourseDisplay: true, courseDisplayAutoExpand: false },
    welcomeWallpaperModeEnabled: false,
    mainWindowManualExpandOnlyEnabled: 'damaged',
  })
  const { welcomeWallpaperMode, enableCourseDisplay, courseDisplayAutoExpand, mainWindowManualExpandOnly } =
    display.getWelcomeQuoteSettingsSync()
  assert.deepEqual(
    { welcomeWallpaperMode, enableCourseDisplay, courseDisplayAutoExpand, mainWindowManualExpandOnly },
    { welcomeWallpaperMode: false, enableCourseDisplay: false, courseDisplayAutoExpand: false, mainWindowManualExpandOnly: true },
  )
})

test('storing one setting changes no other, and all copies of it agree', () => {
  const { display, changes, stored } = open({
    welcomeQuoteSettings: { manualLatitude: '22.5', ofLaterVersion: 7 },
    desktopStartup: { forceStartup: true, startMinimized: true },
  })
  display.persistWelcomeQuoteSettingsSync({ mainWindowManualExpandOnly: false })
  const { welcomeQuoteSettings, mainWindowManualExpandOnlyEnabled, desktopStartup } = stored()
  assert.deepEqual(desktopStartup, { forceStartup: true, startMinimized: false })
  assert.equal(mainWindowManualExpandOnlyEnabled, false)
  assert.deepEqual(changes, [
    { ...normalizeWelcomeQuoteSettings({ mainWindowManualExpandOnly: false }), manualLatitude: '22.5', ofLaterVersion: 7 },
  ])
  assert.deepEqual(welcomeQuoteSettings, changes[0])
})

test('storing a display setting does not decide how the client starts where nobody has chosen that', () => {
  const { display, stored } = open({})
  display.persistWelcomeQuoteSettingsSync({ mainWindowManualExpandOnly: false })
  assert.equal('desktopStartup' in stored(), false)
})
