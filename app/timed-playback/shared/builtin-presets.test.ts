import assert from 'node:assert/strict'
import { test } from 'node:test'
import { buildLocalBuiltinPresetRules, type PresetRule } from './builtin-presets'

const WEEK = '12345'
const bell = (period_name: string, start_time: string, end_time: string, more = {}) => ({ period_name, start_time, end_time, ...more })
const course = (day_of_week: number, period_name: string) => ({ day_of_week, period_name })

/** `name time days`, and a question mark where the time is a guess. */
const told = (rules: PresetRule[]) =>
  rules.map(({ ruleKey, scheduleTime, weekdays, presetFallback }) => {
    return `${ruleKey} ${scheduleTime} ${weekdays.join('')}${presetFallback ? '?' : ''}`
  })

test('pupils are called to their seats three minutes before each lesson that the class has', () => {
  const bells = [bell('第二节', '09:00', '09:45'), bell('第一节', '08:00:00', '08:45:00'), bell('早读', '07:30', '07:50')]
  const cases: [courses: object[], bells: object[], expected: string[]][] = [
    [[course(3, '第1节'), course(1, ' 第一节 '), course(8, '第二节'), course(2, '社团')], bells, ['preclass-0757 07:57 13']],
    [[], bells, [`preclass-0757 07:57 ${WEEK}`, `preclass-0857 08:57 ${WEEK}`]],
    [[course(1, '早读')], bells, [`preclass-fallback 07:57 ${WEEK}?`]],
    [[course(1, '第一节')], [], [`preclass-fallback 07:57 ${WEEK}?`]],
    [[], [bell('第一节', '00:01', '00:40')], [`preclass-0000 00:00 ${WEEK}`]],
  ]
  for (const [courses, periods, expected] of cases)
    assert.deepEqual(told(buildLocalBuiltinPresetRules('preclass', courses, periods)), expected)
})

test('a reading that the bells do not have comes at its usual time', () => {
  const reading = (...bells: object[]) => told(buildLocalBuiltinPresetRules('reading', [course(2, '晨读')], bells))
  const [morning, noon] = [`morning-reading-fallback 07:40 ${WEEK}?`, `noon-reading-fallback 13:40 ${WEEK}?`]
  assert.deepEqual(reading(bell('晨读', '07:20', '07:40')), ['morning-reading-0720 07:20 2', noon])
  assert.deepEqual(reading(bell('午间阅读', '13:10', '13:30')), [`noon-reading-1310 13:10 ${WEEK}`, morning])
  assert.deepEqual(reading(bell('早读', '07:20', '07:40', { period_type: 'break' })), [morning, noon])
})

test('the classroom is cleaned before the first lesson and after the last one of each part of the day', () => {
  const bells = [
    bell('第一节', '00:10', '00:50'),
    bell('第二节', '11:20', '12:00'),
    bell('第三节', '11:50', '12:30'),
    bell('第四节', '17:00', '17:40'),
    bell('第五节', '17:20', '18:01'),
  ]
  const courses = [course(1, '第一节'), course(1, '第二节'), course(1, '第四节'), course(2, '第三节'), course(2, '第五节')]
  const rules = buildLocalBuiltinPresetRules('cleaning', courses, bells)
  assert.deepEqual(told(rules), [
    'cleaning-early-0000 00:00 1',
    'cleaning-early-1135 11:35 2',
    'cleaning-morning-1200 12:00 1',
    'cleaning-afternoon-1740 17:40 1',
    'cleaning-morning-1230 12:30 2',
    'cleaning-evening-1801 18:01 2',
    'cleaning-evening-fallback 21:10 1?',
  ])
  assert.match(rules.at(-1)?.content ?? '', /关闭门窗和电器。$/)
  assert.deepEqual(told(buildLocalBuiltinPresetRules('cleaning', [], [])), [
    `cleaning-early-fallback 07:25 ${WEEK}?`,
    `cleaning-morning-fallback 11:50 ${WEEK}?`,
    `cleaning-afternoon-fallback 17:30 ${WEEK}?`,
    `cleaning-evening-fallback 21:10 ${WEEK}?`,
  ])
})

test('the texts of the week come one a day', () => {
  const rules = buildLocalBuiltinPresetRules('weeklyVoice', [], [])
  assert.deepEqual(
    rules.map(({ weekdays, title }) => `${weekdays} ${title}`),
    ['1 周一目标提醒', '2 周二习惯提醒', '3 周三专注提醒', '4 周四复盘提醒', '5 周五总结提醒'],
  )
})
