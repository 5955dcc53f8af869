import assert from 'node:assert/strict'
import { test } from 'node:test'
import { modelImageSupport, modelOptions, selectedModel } from './image-models'

test('a model reads images where its name, or else the school, says so', () => {
  const models: [unknown, boolean | null][] = [
    [{ id: 'glm-4.5-air', supportsImages: true }, false],
    ['Some/GLM-4.5V', true],
    ['gpt-5.4-2026-01-31', true],
    ['gpt-5.4-mini', null],
    [{ id: 'unheard-of', supportsVision: true }, true],
    [{ id: 'unheard-of', inputModalities: ['text'] }, false],
    [{ id: 'unheard-of', architecture: { input_modalities: ['text', 'image'] } }, true],
    [{ id: 'unheard-of', inputModalities: [] }, null],
  ]
  assert.deepEqual(
    models.map(([model]) => modelImageSupport(model)),
    models.map(([, expected]) => expected),
  )
})

test('a model of one provider is not taken for the same one of another', () => {
  const options = modelOptions([
    { displayName: '学校', providerRef: 'platform:12', models: ['vision', 'vision', { id: 'old', enabled: false }] },
    { provider_name: '李老师', providerRef: 'personal:7', source: 'authorized', models: ['vision', ''] },
    { models: ['vision', { id: 'vision' }] },
  ])
  assert.deepEqual(
    options.map(({ value, provider, source }) => [value, provider, source]),
    [
      ['platform:12|vision', '学校', ''],
      ['personal:7|vision', '李老师', 'authorized'],
      [undefined, '', undefined],
    ],
  )
  assert.deepEqual(selectedModel(' platform:12|some|vision '), { model: 'some|vision', providerRef: 'platform:12' })
  assert.deepEqual(selectedModel('platform:012|vision'), { model: 'platform:012|vision' })
})
