import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalizeSmartAttendanceCalibration, smartAttendanceCalibrationKey, smartAttendanceLayoutSignature } from './seat-calibration'

const read = (raw: unknown) => normalizeSmartAttendanceCalibration(raw, 0)
const anchor = (row: unknown, col: unknown, x = 0.5, y = 0.5) => ({ row, col, x, y })
const square = { topLeft: [0.1, 0.1], topRight: [1.4, 0.1], bottom_right: { x: 0.9, y: 0.9 }, bottomLeft: { x: '0.1', y: 0.9 } }

test('four corners or four seats say where a class sits', () => {
  assert.deepEqual(read(square)?.corners.topRight, { x: 1, y: 0.1 })
  assert.equal(read({ corners: { ...square, topLeft: ['left', 0] } }), undefined)
  assert.equal(read({ anchors: [anchor(1, 1), anchor(1, 2), anchor(2, 1)] }), undefined)

  const four = [anchor(1, 1), anchor(1, 2), anchor(2, 1), anchor(2, 2)]
  const { corners, anchors } = read({ anchors: [...four, anchor(1, 1, 0.2), anchor(0, 1), anchor(1.5, 1)] }) ?? {}
  assert.deepEqual([corners?.topLeft, anchors], [null, [anchor(1, 1, 0.2), ...four.slice(1)]])
  assert.equal(read({ anchors: [...four.slice(1), anchor(2, 2)] }), undefined)
})

test('what the counting program needs besides stays within its limits', () => {
  const cases: [given: object, aisleWeight: number, cellPadding: number, mirrored: boolean][] = [
    [{}, 0.34, 0.08, true],
    [{ aisleWeight: 0, cellPadding: 0.5, cameraMirrored: false }, 0.08, 0.22, false],
    [{ aisle_weight: 'wide', cell_padding: 0 }, 0.34, 0, true],
  ]
  for (const [given, aisleWeight, cellPadding, mirrored] of cases) {
    const calibration = read({ ...square, ...given })
    assert.deepEqual(
      [calibration?.aisleWeight, calibration?.cellPadding, calibration?.cameraMirrored],
      [aisleWeight, cellPadding, mirrored],
    )
  }
})

test('classes that sit alike in front of the same camera share a calibration', () => {
  const layout = { rows: 6, cols: 8, aislePositions: [6, 3, 0], podiumPosition: 'Bottom' }
  assert.equal(smartAttendanceLayoutSignature({ layout, seats: [{}] }), 'r6-c8-a3,6-pbottom')
  assert.equal(
    smartAttendanceCalibrationKey({ schoolId: '', cameraId: '', seatLayout: null }),
    'unknown-school|default-camera|r0-c0-anone-ptop',
  )
})
