import assert from 'node:assert/strict'
import { test } from 'node:test'
import { calledAmong } from '../../class-data/shared/pupils'
import { growthOf, readPets, readShopItems } from './pets'
import { pointsValue, readPointsTemplate } from './points-categories'
import { averagePoints, dateFault, readPointPeriodStatistics, readPointsRows, START_FILTERS } from './points-statistics'

const called = calledAmong([
  { id: '7', name: '王芳', number: '7' },
  { id: '9', name: '王芳', number: '9' },
])

test('an entry counts as its leading whole number, from 1 to 100', () => {
  const cases = { '250': 100, '-5': 1, '': 1, '2.7': 2, abc: 1, '37': 37 }
  for (const [entry, value] of Object.entries(cases)) assert.equal(pointsValue(entry), value, entry)
})

test('a template lists each reason once, under its category, in the order of its items', () => {
  const items = [
    { item_name: ' 书写工整 ', item_type: 'add', category: ' 语文 ' },
    { itemName: '讲话', itemType: 'deduct' },
    { item_name: '书写工整', item_type: 'add', category: '语文' },
    { item_name: '未交', item_type: 'deduct', category: '语文' },
    { item_name: '', item_type: 'add' },
    { item_name: '神秘', item_type: 'bonus', category: '别的' },
    null,
  ]
  assert.deepEqual(readPointsTemplate({ items }), {
    name: '自定义模板',
    categories: [
      { name: '语文', reasons: { add: ['书写工整'], deduct: ['未交'] } },
      { name: '其他', reasons: { add: [], deduct: ['讲话'] } },
    ],
  })
})

test('statistics name the periods that have ended, and say what the school left out', () => {
  assert.equal(readPointPeriodStatistics({ summary: {} }, called), undefined)
  const periods = [
    { id: 2, name: '本学期' },
    { id: 1, name: '上学期' },
  ]
  const ranking = [{ student_id: 9, student_name: '王芳', total_points: '12' }, {}]
  const read = readPointPeriodStatistics({ ranking, periods, currentPeriodId: '2', basePoints: 0 }, called)
  assert.deepEqual(read?.periods, [{ id: '1', name: '上学期' }])
  assert.deepEqual([read?.summary.students, read?.summary.base, read?.summary.added], [2, 0, undefined])
  assert.deepEqual(
    read?.ranking.map(({ place, name, total }) => [place, name, total]),
    [
      [1, '王芳 9号', 12],
      [2, '未命名学生', 0],
    ],
  )
})

test('dates that a teacher has chosen are asked for only when they make a range', () => {
  const fault = (startDate: string, endDate: string) => dateFault({ ...START_FILTERS, view: 'custom', startDate, endDate })
  assert.equal(fault('2024-03-01', ''), '请选择开始日期和结束日期')
  assert.equal(fault('2024-03-02', '2024-03-01'), '结束日期不能早于开始日期')
  assert.equal(fault('2024-03-01', '2024-03-01'), '')
  assert.equal(dateFault(START_FILTERS), '')
})

test('the average is rounded away from zero', () => {
  const average = (...totals: number[]) =>
    averagePoints(
      readPointsRows(
        totals.map((total_points) => ({ total_points })),
        called,
      ),
    )
  assert.deepEqual([average(12, 10, 3, 0), average(-1, -1.5), average(1, 1.5), average()], ['6.3', '-1.3', '1.3', '0'])
})

test('only a new or a grown pet gives way to another kind', () => {
  const cases: [pet: object, canChange: boolean][] = [
    [{}, true],
    [{ pet_stage: 10 }, true],
    [{ petStage: 4, petFoodPoints: 100 }, true],
    [{ pet_stage: 4, max_stage: 4 }, true],
    [{ pet_stage: 3, is_max_level: 1 }, true],
    [{ pet_stage: 3, is_max_level: true }, false],
    [{ pet_total_feed_count: 1 }, false],
  ]
  const pets = readPets(
    cases.map(([pet]) => pet),
    () => '',
    called,
  )
  assert.deepEqual(
    pets.map(({ canChange }) => canChange),
    cases.map(([, canChange]) => canChange),
  )
  assert.deepEqual(
    [135, 42.6, -3].map((food) => growthOf({ food })),
    [100, 43, 0],
  )
})

test('the shop offers what is for sale, and what has no stock never runs out', () => {
  const items = readShopItems([
    { id: 1, stock: null },
    { id: 2, stock: 0, is_active: '1' },
    { id: 3, is_active: 0 },
    { id: 4, stock: '5', isActive: true },
    { id: 5, stock: '' },
  ])
  assert.deepEqual(
    items.map(({ id, stock }) => [id, stock]),
    [
      [1, -1],
      [2, 0],
      [4, 5],
      [5, -1],
    ],
  )
})
