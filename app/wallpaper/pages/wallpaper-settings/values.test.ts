import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizeWelcomeQuoteSettings } from '../../../display-settings/shared/display-settings'
import { fromForm, toForm } from './values'

const read = (dynamicDesktop: object) => normalizeWelcomeQuoteSettings({ dynamicDesktop })

test('what nobody edited is saved as it was, with a place for each module that is on', () => {
  const { welcomeWallpaperMode, dynamicDesktop } = read({ modules: { clock: false, bigText: true }, rankingLimit: 7, iconGutter: 45 })
  const saved = fromForm(toForm({ welcomeWallpaperMode, dynamicDesktop }))
  const places = saved.dynamicDesktop.customLayout.items
  assert.deepEqual(saved, {
    welcomeWallpaperMode,
    dynamicDesktop: { ...dynamicDesktop, customLayout: { version: 4, items: places } },
  })
  assert.deepEqual([places.clock, typeof places.bigText], [undefined, 'object'])
})

test('an empty place among the small cards is closed when it is saved', () => {
  const values = toForm(read({ sideModules: ['duty', 'praise'] }))
  assert.deepEqual(values.sideSlots, ['duty', 'praise', '', '', ''])
  const { sideModules } = fromForm({ ...values, sideSlots: ['', 'praise', '', 'quote', ''] }).dynamicDesktop
  assert.deepEqual(sideModules, ['praise', 'quote'])
})
