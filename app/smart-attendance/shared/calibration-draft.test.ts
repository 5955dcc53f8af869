import assert from 'node:assert/strict'
import { test } from 'node:test'
import { beginDraft, type CalibrationDraft, calibrationOf, isEnough, mark } from './calibration-draft'
import { calibrate, readCameraSeats } from './camera-seats'
import { normalizeSmartAttendanceCalibration } from './seat-calibration'

const corners = [0.1, 0.9].flatMap((y) => [
  { x: 0.1, y },
  { x: 0.9, y },
])
const markCorners = (draft: CalibrationDraft) =>
  corners.reduce<CalibrationDraft>((marked, point) => mark(marked, point), { ...draft, mode: 'corners' })

test('a seat that is marked again moves, a fifth corner does not count, and either four seats or the corners are enough', () => {
  let draft = beginDraft()
  for (const col of [1, 2, 3, 1]) draft = mark(draft, { x: col / 10, y: 2 }, { row: 1, col })
  assert.deepEqual([draft.anchors.length, draft.anchors.at(-1), isEnough(draft)], [3, { row: 1, col: 1, x: 0.1, y: 1 }, false])
  assert.equal(mark(draft, { x: 0, y: 0 }), draft)
  assert.equal(isEnough(mark(draft, { x: 0, y: 0 }, { row: 2, col: 1 })), true)
  const marked = markCorners(draft)
  assert.equal(isEnough(marked), true)
  assert.equal(mark(marked, { x: 0, y: 0 }).points.length, 4)
})

test('corners that are not marked anew stay, and the podium tells which row is in front', () => {
  const options = { layout: { podiumPosition: 'Bottom' }, cameraMirrored: false }
  const inForce = normalizeSmartAttendanceCalibration(calibrationOf(markCorners(beginDraft()), options), 0)
  const next = calibrationOf(beginDraft(inForce), { ...options, inForce })
  assert.deepEqual(next, { corners: inForce?.corners, anchors: [], frontRowAtBottom: false, cameraMirrored: false })
  assert.equal(calibrationOf(beginDraft(), { ...options, layout: {} }).frontRowAtBottom, true)
})

test('the program learns who sits where in either spelling, and whether the picture is mirrored from the calibration', () => {
  const seats = [{ row_number: 1, col_number: 2, student_id: 5 }]
  const known = readCameraSeats({ layout: { rows: '6', cols: 8, aisle_positions: [2], camera_mirrored: false }, seats })
  assert.ok(typeof known === 'object')
  assert.deepEqual([known.layout.aislePositions, known.layout.cameraMirrored, known.layout.podium_position], [[2], false, 'top'])
  const calibration = normalizeSmartAttendanceCalibration(
    { corners: { topLeft: [0, 0], topRight: [1, 0], bottomRight: [1, 1], bottomLeft: [0, 1] } },
    0,
  )
  const { layout, cameraCalibration } = calibrate(known, calibration)
  assert.deepEqual([layout.camera_mirrored, cameraCalibration], [true, calibration])
  assert.match(String(readCameraSeats({ layout: { rows: 6, cols: 8 }, seats: [{ student_id: 5 }] })), /没有行列坐标/)
  assert.match(String(readCameraSeats(undefined)), /未加载到可用座位表/)
})
