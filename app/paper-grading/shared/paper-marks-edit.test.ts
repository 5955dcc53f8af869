import assert from 'node:assert/strict'
import { test } from 'node:test'
import { addBox, addRing, dragMark } from './paper-marks-edit'
import { normalizePaperMarks, type PaperMark, type Region } from './paper-marks-model'

const mark = (box: Region, circles: Region[] = []): PaperMark => ({ questionNo: '1', box, verdict: 'incorrect', feedback: '', circles })

test('a box that is dragged takes its rings along, and neither leaves the photo', () => {
  const marks = [
    mark(
      [800, 100, 150, 100],
      [
        [820, 120, 50, 50],
        [990, 0, 10, 10],
      ],
    ),
  ]
  const [right] = dragMark(marks, { kind: 'box', mark: 0 }, 500, 20)
  assert.deepEqual(right?.box, [850, 120, 150, 100])
  assert.deepEqual(right?.circles, [
    [870, 140, 50, 50],
    [990, 20, 10, 10],
  ])
  const [ring] = dragMark(marks, { kind: 'circle', mark: 0, circle: 0 }, -900, 0)
  assert.deepEqual(
    [ring?.box, ring?.circles[0]],
    [
      [800, 100, 150, 100],
      [0, 120, 50, 50],
    ],
  )
  const narrow = dragMark([mark([990, 0, 5, 100])], { kind: 'resize', mark: 0 }, 50, -500)
  assert.deepEqual(
    [narrow[0]?.box, normalizePaperMarks(narrow)[0]?.box],
    [
      [990, 0, 18, 18],
      [990, 0, 10, 18],
    ],
  )
})

test('a teacher adds rings and boxes, as many as a paper may have', () => {
  const low = addRing([mark([0, 0, 100, 20])], 0)
  assert.deepEqual(low[0]?.circles, [[12, 12, 70, 12]])
  assert.equal(Array.from({ length: 9 }).reduce<PaperMark[]>((marks) => addRing(marks, 0), low)[0]?.circles.length, 6)
  const full = Array.from({ length: 45 }).reduce<PaperMark[]>((marks) => addBox(marks), [])
  assert.deepEqual([full.length, full[8]?.questionNo, full[8]?.verdict], [40, '9', 'uncertain'])
})
