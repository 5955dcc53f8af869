import assert from 'node:assert/strict'
import { test } from 'node:test'
import { buildConfiguredDailySafetyRules, normalizeDailySafetyPresetConfiguration as normalize } from './daily-safety-plan'
import { presets } from './daily-safety-presets'

const build = (plan: object, courses: object[] = [], bells: object[] = []) => {
  const { rules, summary, usedFallback } = buildConfiguredDailySafetyRules(plan, courses, bells)
  const told = rules.map(
    ({ ruleKey, scheduleTime, weekdays, templateKey }) => `${ruleKey} ${scheduleTime} ${weekdays.join('')} ${templateKey}`,
  )
  return { told, summary, usedFallback, rules }
}

test('a plan that says nothing, or nonsense, is the usual one', () => {
  const usual = normalize(undefined)
  const numbers = { breakOffsetMinutes: -5, popupDuration: 0 }
  assert.deepEqual(normalize({ strategy: 'weekly', recommendationMode: 'Break', scheduleTime: '25:00', ...numbers, pool: 'none' }), {
    ...usual,
    breakOffsetMinutes: 0,
  })
  assert.deepEqual(normalize(usual), usual)
  assert.deepEqual(build({}).told, ['daily-safety-selected 07:40  anti-bullying'])

  const limits: [given: object, expected: object][] = [
    [
      { breakOffsetMinutes: 25, popupDuration: 5 },
      { breakOffsetMinutes: 20, popupDuration: 10 },
    ],
    [
      { breakOffsetMinutes: 'soon', popupDuration: 5000 },
      { breakOffsetMinutes: 0, popupDuration: 3600 },
    ],
    [
      { breakOffsetMinutes: 1.4, scheduleTime: '7:05' },
      { breakOffsetMinutes: 1, scheduleTime: '07:05' },
    ],
  ]
  for (const [given, expected] of limits) assert.deepEqual(normalize(given), { ...usual, ...expected })
})

test('texts without content are left out, and what has no day takes its place in the week', () => {
  const { pool, weekdayPlan } = normalize({
    pool: [presets[0], { title: '空' }, { text: ' 慢慢走 ' }, ...Array(200).fill(presets[1])],
    weekdayPlan: [{ template: presets[0], weekday: 9 }, { template: presets[1] }, {}, ...Array(9).fill({ template: presets[2] })],
  })
  assert.deepEqual([pool.length, pool[1]?.key, pool[1]?.content], [149, 'template-3', '慢慢走'])
  assert.deepEqual(
    weekdayPlan.map(({ weekday }) => weekday),
    [7, 2, 4, 5, 6, 7, 7],
  )
})

test('each arrangement has its own rules', () => {
  const [first, second] = presets
  const cases: [plan: object, expected: string[], summary: string, poolSize: number][] = [
    [{ strategy: 'selected', selectedTemplates: [second, first] }, ['daily-safety-selected 07:40  breaktime-safe'], '2条自选', 2],
    [{ strategy: 'random', pool: presets }, ['daily-safety-random 07:40  campus-order'], '101条随机', 101],
    [{ strategy: 'fixed', fixedTemplate: second }, ['daily-safety-fixed 07:40  breaktime-safe'], '指定内容', 0],
    [
      { strategy: 'recommended', weekdayPlan: [{ weekday: 5, template: first }, { template: second }] },
      ['daily-safety-weekday-5 07:40 5 campus-order', 'daily-safety-weekday-2 07:40 2 breaktime-safe'],
      '2天推荐',
      0,
    ],
  ]
  for (const [plan, expected, summary, poolSize] of cases) {
    const built = build(plan)
    assert.deepEqual([built.told, built.summary, built.rules[0]?.contentPool?.length], [expected, summary, poolSize])
  }
})

test('after each short break between lessons comes the next text', () => {
  const times = ['07:30 07:55', '08:00 08:45', '08:55 09:40', '10:00 10:45', '14:00 14:45']
  const bells = times.map((time, index) => {
    const [startTime, endTime] = time.split(' ')
    return { periodName: index ? `第${index}节` : '早读', startTime, endTime }
  })
  const plan = { strategy: 'recommended', recommendationMode: 'break', breakSequence: [presets[0]] }
  const breaks = build(plan, [{ dayOfWeek: 4, periodName: '第1节' }], bells)
  assert.deepEqual(breaks.told, ['daily-safety-break-1 08:46 4 campus-order', 'daily-safety-break-2 09:41 12345 campus-order'])
  assert.deepEqual([breaks.summary, breaks.usedFallback], ['2个课间', false])

  const usual = build({ ...plan, breakOffsetMinutes: 0 })
  assert.deepEqual(
    usual.rules.map(({ scheduleTime }) => scheduleTime),
    ['09:40', '10:40', '15:00', '16:00'],
  )
  assert.equal(usual.usedFallback, true)
})
