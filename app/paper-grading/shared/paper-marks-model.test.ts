import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizePaperMarks, paperMarksSvg } from './paper-marks-model'

const mark = (details: object = {}) => ({ box: [10, 10, 100, 50], verdict: 'correct', ...details })

test('of marks that a model gives, those that can be drawn are kept', () => {
  const rings = [...Array(7)].map((_, x) => [x, 0, 5, 5])
  const marks = normalizePaperMarks([
    mark({ box: [999.5, 10, 10, 10], circles: [[0, 0, -1, 5], ...rings] }),
    mark({ box: ['1', 10, 10, 10] }),
    mark({ questionNo: 'x'.repeat(25) }),
    mark(),
    mark({ verdict: 'partial' }),
    mark({ box: [1000, 0, 5, 5] }),
  ])
  assert.deepEqual(
    marks.map(({ questionNo, box, circles }) => [questionNo, box, circles.length]),
    [
      ['1', [999.5, 10, 0.5, 10], 5],
      ['x'.repeat(20), [10, 10, 100, 50], 0],
      ['4', [10, 10, 100, 50], 0],
    ],
  )
  assert.deepEqual(normalizePaperMarks(marks), marks)
  assert.deepEqual([normalizePaperMarks(Array(45).fill(mark())).length, normalizePaperMarks('none')], [40, []])
})

test('the number of a question is drawn as plain text, and no verdict leaves the photo', () => {
  const drawn = paperMarksSvg([mark({ questionNo: '<b>&"', box: [0, 0, 50, 50], circles: [[10, 20, 30, 40]] })])
  assert.match(drawn, /&lt;b&gt;&amp;&quot;/)
  assert.match(drawn, /d="M0 36L24 61L78 -4"/)
  assert.match(drawn, /cx="25" cy="40" rx="15" ry="20".*data-circle-index="0" data-mark-index="0" data-drag="circle"/)
})
