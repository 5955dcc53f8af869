import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaMoment } from '../../desktop/shared/china-time'
import { normalizeWelcomeQuoteSettings } from '../../display-settings/shared/display-settings'
import { welcomeMode } from './auto-switch'

const lesson = (start_time: string, end_time: string, more = {}) => ({ period_type: 'class', start_time, end_time, ...more })
const mode = (rows: unknown, clock: string, settings = {}) =>
  welcomeMode(normalizeWelcomeQuoteSettings(settings), rows, chinaMoment('2026-03-02', clock))

test('the home page is up from two minutes after a lesson until one minute before the next', () => {
  const day = [
    lesson('09:00:00', '09:40:00'),
    lesson('8:00', '8:45'),
    lesson('09:43', '10:20'),
    { period_type: 'break', start_time: '08:45', end_time: '09:00' },
  ]
  const shown = ['07:30', '08:20', '08:46', '08:47', '08:58', '08:59', '09:41', '09:42', '10:30'].filter(
    (clock) => mode(day, clock) === 'show',
  )
  assert.deepEqual(shown, ['08:47', '08:58'])
})

test('what is no lesson or cannot be read makes no break', () => {
  const unreadable = [lesson('08:40', '08:00'), lesson('early', '09:00'), lesson('25:00', '26:00'), null, 'damaged']
  for (const rows of [[], unreadable, 'damaged', [{ ...lesson('08:00', '08:40'), period_type: 'meal' }]]) {
    assert.equal(mode(rows, '12:00'), 'hide')
    assert.equal(mode(rows, '12:00', { welcomeNoScheduleMode: 'show' }), 'show')
  }
})

test('while the bells are unknown the window stays as it is, unless it is always to be up', () => {
  assert.equal(mode(undefined, '12:00'), undefined)
  assert.equal(mode(undefined, '12:00', { welcomeDisplayMode: 'always' }), 'show')
})
