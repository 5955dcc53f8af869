import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaMoment } from '../../desktop/shared/china-time'
import * as model from './hygiene-confirmation-model'

const MONDAY = '2025-03-10'

test('each session is due from its time until the day is over, the earliest first', () => {
  const plan = { enabled: true, time: '16:30' }
  const config = model.normalizeConfig({ plans: { morning: { ...plan, time: '17:00' }, noon: { ...plan, days: [2] }, evening: plan } })
  const due = (time: string) => model.due(config, chinaMoment(MONDAY, time)).map(({ key }) => key)
  assert.deepEqual(due('16:29:59'), [])
  assert.deepEqual(due('16:30:00'), [`${MONDAY}:evening`])
  assert.deepEqual(due('23:59:59'), [`${MONDAY}:evening`, `${MONDAY}:morning`])
})

test('the single plan of earlier versions is the evening’s, and one that cannot be followed says why', () => {
  const { plans } = model.normalizeConfig({ enabled: true, time: '15:45', days: [7, '7', 0, 8, 2.5, 3] })
  assert.deepEqual(plans, {
    morning: { enabled: false, time: '07:20', days: [1, 2, 3, 4, 5] },
    noon: { enabled: false, time: '12:30', days: [1, 2, 3, 4, 5] },
    evening: { enabled: true, time: '15:45', days: [3, 7] },
  })
  assert.throws(() => model.normalizeConfig({ plans: { morning: { time: '7:20' } } }), /早间卫生提醒时间无效/)
  assert.throws(() => model.normalizeConfig({ plans: { noon: { enabled: true, days: [] } } }), /午间至少选择一个执行星期/)
  assert.deepEqual(model.normalizeConfig({ plans: { noon: { days: [] } } }).plans.noon.days, [])
})

test('a pupil who cleans two areas is listed once, and a row that names nobody is left out', () => {
  const rows = [
    { student_id: 9, student_name: ' 丁诺 ', duty_area_name: '扫地' },
    { studentId: 10, name: '苏睿' },
    { id: '9', name: '丁诺', area: '黑板' },
    ...['012', 0, -3, 1.5].map((id) => ({ student_id: id, name: '谁' })),
    { student_id: 11 },
  ]
  assert.deepEqual(model.students(rows), [
    { id: '9', name: '丁诺', areas: ['扫地', '黑板'] },
    { id: '10', name: '苏睿', areas: [] },
  ])
  assert.deepEqual([0, 59_999, 6_005_000, -1].map(model.elapsed), ['00:00', '00:59', '100:05', '00:00'])
})

test('only those on duty can be noted as missing, each once, with a short word', () => {
  const read = (absentStudentIds: unknown, participationNote?: unknown) =>
    model.readParticipation({ absentStudentIds, participationNote }, ['9', '10'], '不在名单')
  assert.deepEqual(read(['10'], '  '), { absentStudentIds: ['10'], participationNote: '' })
  for (const wrong of [undefined, ['11'], ['9', '9']]) assert.throws(() => read(wrong), /不在名单/)
  assert.throws(() => read([], '长'.repeat(501)), /备注最多500字/)
})
