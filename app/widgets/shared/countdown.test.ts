import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaMoment } from '../../desktop/shared/china-time'
import { countdown, timeLeft } from './countdown'
import { defaultDate, normalize, normalizeDate } from './countdown-settings-model'
import { remaining } from './time-progress-model'

test('a date counts in any form in which it was ever stored, as long as the calendar has it', () => {
  const cases = {
    '2026-06-20': '2026-06-20T09:00',
    ' 2026-06-20 14:30:15 ': '2026-06-20T14:30',
    '2026-06-20T08:30': '2026-06-20T08:30',
    '2026-02-30': '',
    '2026-13-01T09:00': '',
    '2026-06-20T24:00': '',
    '2026-06-20T09:00Z': '',
    '20.6.2026': '',
  }
  for (const [stored, date] of Object.entries(cases)) assert.equal(normalizeDate(stored), date, stored)
  for (const other of [undefined, null, 20260620, {}]) assert.equal(normalizeDate(other), '')
})

test('an exam without a date of its own is on its usual day, this year or next', () => {
  const first = chinaMoment('2026-06-07', '09:00')
  assert.equal(defaultDate('gaokao', first - 1), '2026-06-07T09:00')
  assert.equal(defaultDate('gaokao', first), '2027-06-07T09:00')
  const { zhongkaoDate, customDate } = normalize({ zhongkaoDate: '2026-02-30', customDate: '2026-02-30' }, first)
  assert.deepEqual([zhongkaoDate, customDate], ['2026-06-30T08:30', ''])
})

test('names are short and never missing', () => {
  const { zhongkaoLabel, gaokaoLabel, customLabel } = normalize({
    zhongkaoLabel: '  ',
    gaokaoLabel: 'gaokao',
    customLabel: ` ${'运'.repeat(20)}`,
  })
  assert.deepEqual([zhongkaoLabel, gaokaoLabel, customLabel], ['中考', '高考', '运'.repeat(16)])
})

test('a calendar counts the nights until the exam, a clock the time that is left', () => {
  const settings = { ...normalize({ type: 'custom', customLabel: '运动会', customDate: '2026-03-12' }), progressStartedAt: 0 }
  const evening = chinaMoment('2026-03-11', '20:00')
  const target = countdown(settings, evening)
  assert.deepEqual([target?.label, target?.days, target?.time, target?.expired], ['运动会', 1, '09:00', false])
  assert.deepEqual(timeLeft(target?.targetAt ?? 0, evening), { days: 0, hours: 13, minutes: 0, seconds: 0 })

  const after = chinaMoment('2026-03-14')
  assert.deepEqual([countdown(settings, after)?.days, countdown(settings, after)?.expired], [0, true])
  assert.deepEqual(timeLeft(target?.targetAt ?? 0, after), { days: 0, hours: 0, minutes: 0, seconds: 0 })
  for (const none of [{ enabled: false }, { customDate: '' }]) assert.equal(countdown({ ...settings, ...none }, evening), undefined)
})

test('the time that is left turns from green to red', () => {
  const cases: [start: number, target: number, now: number, percent: number, color: string][] = [
    [0, 100, 50, 50, '#35bd83'],
    [0, 100, 60, 40, '#e7b943'],
    [0, 100, 90, 10, '#ef655e'],
    [0, 100, 200, 0, '#ef655e'],
    [50, 100, 0, 100, '#35bd83'],
    [100, 100, 50, 0, '#ef655e'],
    [0, Number.NaN, 50, 0, '#ef655e'],
  ]
  for (const [start, target, now, percent, color] of cases) {
    const left = remaining(start, target, now)
    assert.deepEqual([left.percent, left.color], [percent, color], `${start} ${target} ${now}`)
  }
})
