import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizeDailySafetyPresetConfiguration as normalize } from './daily-safety-plan'
import { findTexts, planOf, recommendedTexts, safetyDraftOf } from './safety-draft'

test('a plan is edited as it was saved, and saved with all its texts', () => {
  const draft = safetyDraftOf()
  assert.deepEqual([draft.strategy, draft.selectedKeys], ['selected', ['campus-order']])
  const saved = normalize(
    planOf({ ...draft, strategy: 'random', category: 'drowning', selectedKeys: ['weekend-safe', 'gone', 'lab-safe'] }),
  )
  assert.deepEqual([saved.pool.length, saved.fixedTemplate.key], [6, 'lab-safe'])
  assert.deepEqual(safetyDraftOf(saved).selectedKeys, ['lab-safe', 'weekend-safe'])
  assert.deepEqual(normalize(planOf(safetyDraftOf(saved))), saved)

  const fixed = safetyDraftOf(normalize({ strategy: 'fixed', fixedTemplate: saved.fixedTemplate, selectedTemplates: saved.pool }))
  assert.deepEqual([fixed.strategy, fixed.selectedKeys], ['selected', ['lab-safe']])
})

test('texts are found by what they say, within their category', () => {
  assert.deepEqual(
    findTexts('drowning', ' 六不 ').map(({ key }) => key),
    ['drowning-six-no'],
  )
  assert.deepEqual(findTexts('food', '游泳'), [])
  assert.equal(findTexts('all', '').length, 101)
})

test('a recommended plan has a text for each day, or for each break', () => {
  const draft = safetyDraftOf()
  const told = recommendedTexts(draft).map(({ when, text }) => `${when} ${text}`)
  assert.deepEqual([told.length, told[1]], [5, '周二 六不准则 · 防溺水牢记六不'])
  const breaks = recommendedTexts({ ...draft, recommendationMode: 'break' })
  assert.deepEqual([breaks.length, breaks[0]?.when, breaks[5]?.when], [6, '第 1 课间', '继续轮换'])
})
