import assert from 'node:assert/strict'
import { test } from 'node:test'
import { taskOf } from './ai-solve'
import { normalizeQuestion } from './pushed-question'

test('the words for a model name each picture where it stands', () => {
  const pasted = `data:image/png;base64,${'A'.repeat(5000)}`
  const { questionText, questionHtml, options } = taskOf(
    normalizeQuestion(
      {
        question_text: '若，则 a<b 时',
        question_html: `<p>若<img src="/x.png?a=1&amp;b=2">，则 a<b 时<img src='${pasted}'></p>`,
        options: [{ key: 'A', html: '<img src="/y.png">' }, { key: 'B', label: '<img src="/x.png?a=1&amp;b=2">米' }, '都不对'],
        assets: ['/figure.png'],
      },
      0,
    ),
  )
  assert.deepEqual([questionText, questionHtml], ['若〔图2〕，则 a<b 时〔图3〕', '<p>若〔图2〕，则 a<b 时〔图3〕</p>'])
  assert.deepEqual(
    options.map(({ text }) => text),
    ['〔图4〕', '〔图2〕米', '都不对'],
  )
})
