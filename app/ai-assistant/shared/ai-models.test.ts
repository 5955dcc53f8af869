import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findPreferredVisionModel, isVisionModel, readProviders } from './ai-models'
import { buildStreamErrorFeedback, readErrorResponse } from './feedback'

test('the models of a school are offered as it names them', () => {
  const groups = readProviders([
    { provider_name: 'none', display_name: '空的', has_key: true, models: [] },
    {
      provider_name: 'own',
      has_key: true,
      models: ['__personal_default__', { value: 'a', display_name: '甲' }, { id: 'b', enabled: false }, {}],
    },
    { display_name: '没钥匙', models: ['c'] },
    { models: [{ enabled: false, id: 'd' }] },
  ])
  assert.deepEqual(
    groups.map(({ label, models }) => [label, ...models.map(({ id, label }) => `${id}|${label}`)]),
    [
      ['空的', '__none_default__|空的 (默认)'],
      ['own', '__personal_default__|✓ 默认模型 (使用您的 API Key)', 'a|甲'],
      ['没钥匙', 'c|⚠ c (未配置API Key)'],
    ],
  )
  assert.equal(findPreferredVisionModel(['x', 'qwen-vl-plus', 'GPT-4o-mini']), 'GPT-4o-mini')
  assert.equal(findPreferredVisionModel(['x', 'qwen-vl-plus']), 'qwen-vl-plus')
  assert.deepEqual([isVisionModel('glm-4'), isVisionModel('')], [false, false])
})

test('whatever a school answers with, people read what it is about', () => {
  for (const [status, said, message, hint] of [
    [403, { message: '额度用完了' }, '额度用完了', /积分/],
    [429, { error: { message: '太多了' } }, '太多了', /API Key/],
    [502, '<h1>Bad</h1>', '<h1>Bad</h1>', /服务器侧/],
    [500, '', 'HTTP 500 出错', /服务器侧/],
  ] as const) {
    const feedback = readErrorResponse(status, '出错', said)
    assert.equal(feedback.message, message)
    assert.match(feedback.hint ?? '', hint)
  }
  assert.match(buildStreamErrorFeedback('未找到模型 x').hint ?? '', /没有可用配置/)
  assert.equal(buildStreamErrorFeedback('').message, '服务器未返回具体错误信息')
})
