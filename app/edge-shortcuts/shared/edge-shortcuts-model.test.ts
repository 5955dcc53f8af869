/*
 * Checks how a stored record of the handle becomes a usable one and how the menu is built from its
 * list. Each case hands plain objects to normalize or menuItems and compares the whole result, so
 * no state passes between tests.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { defaults, menuItems, normalize } from './edge-shortcuts-model'

const FRESH = {
  version: 4,
  practiceShortcutsVersion: 1,
  enabled: true,
  autoHideSeconds: 15,
  hideDuringTeaching: false,
  dockSide: 'right',
  items: defaults,
  position: null,
}

test('whatever is stored, the handle has settings that work', () => {
  // One wrong field costs only itself: the text '15' gives 15 seconds, 'top' gives 'right', and a
  // point with one bad coordinate gives null.
  for (const nothing of [undefined, 7, {}, { autoHideSeconds: '15', dockSide: 'top', position: { x: 1, y: '2' }, enabled: 'no' }]) {
    assert.deepEqual(normalize(nothing), FRESH)
  }
  const chosen = { ...FRESH, version: 4, autoHideSeconds: 0, hideDuringTeaching: true, enabled: false, dockSide: 'left' }
  const stored = { ...chosen, menuOrder: ['home', 'classTimer', 'gone', 'home'], position: { x: 10.6, y: 5.4 } }
  assert.deepEqual(normalize(stored), { ...chosen, menuOrder: ['home', 'classTimer'], position: { x: 11, y: 5 } })
  // Only a record of version 4 may hide the handle during teaching; the same true from version 3
  // is dropped.
  assert.equal(normalize({ ...chosen, version: 3 }).hideDuringTeaching, false)
})

test('a stored list keeps what was chosen, and gets what is new just once', () => {
  // Joined, this equals the old default list, so without a version it is replaced as a whole. With
  // version 2 it counts as chosen: three reading modes merge into one, and countdown becomes
  // homework.
  const legacy = ['reading', 'noon', 'study', 'attendance', 'random', 'countdown', 'home']
  const rows: [stored: object, items: readonly string[]][] = [
    [{ items: legacy }, defaults],
    [{ version: 2, items: legacy }, ['readingGroup', 'attendance', 'random', 'wirelessQuiz', 'paperGrading', 'homework', 'home']],
    [{ version: 3, practiceShortcutsVersion: 1, items: ['countdown', 'home'] }, ['countdown', 'home']],
    [{ version: 4, items: ['home'] }, ['home', 'wirelessQuiz', 'paperGrading']],
    [{ version: 4, practiceShortcutsVersion: 1, items: ['home'] }, ['home']],
    [{ items: [] }, ['wirelessQuiz', 'paperGrading']],
    [{ items: [], practiceShortcutsVersion: 1 }, defaults],
    [
      { practiceShortcutsVersion: 1, items: ['study', 'attendance', 'reading', 'classTimer', 'nothing', 'attendance'] },
      ['readingGroup', 'attendance'],
    ],
  ]
  for (const [stored, items] of rows) assert.deepEqual(normalize(stored).items, items, JSON.stringify(stored))
})

test('the timer and the wallpaper stand after the call, else before the way home, else last', () => {
  assert.deepEqual(menuItems(defaults).slice(-4), ['voiceCall', 'classTimer', 'wallpaperModules', 'home'])
  // Without voiceCall the place is that of home, 1 here; without both, the length of the list.
  assert.deepEqual(menuItems(['seats', 'home', 'duty']), ['seats', 'classTimer', 'wallpaperModules', 'home', 'duty'])
  assert.deepEqual(menuItems(['seats']), ['seats', 'classTimer', 'wallpaperModules'])
})
