import assert from 'node:assert/strict'
import { test } from 'node:test'
import { aisleHasStudents, aisleLabelRows, covers, geometry, occupiedRowNumbers, podiumColumns, seatNumber } from './seat-grid-layout'
import { layout } from './student-seat-fit'

test('aisles take tracks of their own between the seats', () => {
  const { aisles, tracks, column } = geometry({ rows: '6', cols: 8, aislePositions: [0, '3', 8, 2.5, null] })
  assert.deepEqual([...aisles], [3])
  assert.deepEqual(tracks, [1, 2, 3, undefined, 4, 5, 6, 7, 8])
  assert.deepEqual([column.get(3), column.get(4)], [3, 5])
})

test('a podium inside the grid spans its columns and what lies between them', () => {
  const grid = { rows: 6, cols: 8, aisle_positions: [3] }
  const { podium, column } = geometry({ ...grid, podium: { row: 1, col: 3, col_span: 2 } })
  assert.ok(podium)
  assert.equal(podiumColumns(column, podium), '4 / 7')
  assert.deepEqual(
    [2, 3, 4, 5].map((col) => covers(podium, 1, col)),
    [false, true, true, false],
  )
  assert.equal(covers(podium, 2, 3), false)
  for (const wrong of [
    { row: 1, col: 7, colSpan: 3 },
    { row: 7, col: 1 },
    { row: 1.5, col: 1 },
    { row: 1, col: 1, colSpan: 0 },
    'top',
    null,
  ])
    assert.equal(geometry({ ...grid, podium: wrong }).podium, undefined)
})

test('doors and windows stand only where the chart has a free cell', () => {
  const door = { type: 'front-door', row: 1, col: 1 }
  const fixtures = [
    door,
    { ...door, row: '2' },
    { type: 'window', row: 1, col: 3 },
    { ...door, type: 'toString' },
    { ...door, col: 9 },
    null,
  ]
  assert.deepEqual(geometry({ rows: 2, cols: 4, podium: { row: 1, col: 3 }, fixtures }).fixtures, [door])
  for (const broken of [null, 'x', {}, { rows: -1, cols: 'x', aislePositions: 3, fixtures: {} }, { rows: 1e9, cols: 1e9 }]) geometry(broken)
})

test('rows count from the podium, and an aisle is named in its middle', () => {
  assert.deepEqual(
    [...occupiedRowNumbers([3, 1, 3, 5], true)],
    [
      [5, 1],
      [3, 2],
      [1, 3],
    ],
  )

  const occupied = new Set(['1:3', '2:4', '3:3', '4:4', '5:1', '6:8'])
  const numbers = occupiedRowNumbers([1, 2, 3, 4, 5, 6], false)
  assert.equal(aisleHasStudents(occupied, 5, 3), false)
  assert.deepEqual([...aisleLabelRows([3, 6], numbers, occupied)], [[3, 3]])
  assert.deepEqual([...aisleLabelRows([3], occupiedRowNumbers([1, 2, 3, 4, 5, 6], true), occupied)], [[3, 2]])
})

test('a seat number that was cleared stays empty', () => {
  assert.equal(seatNumber({ seat_number: '', seatNumber: 12 }), '')
  assert.equal(seatNumber({ seat_number: null, seatNo: 12 }), '12')
})

test('a seat board takes the largest type that fits, and scrolls rather than become illegible', () => {
  const board = { width: 1100, height: 620, columns: 8, rows: 6, aisles: 2, otherHeight: 50, detailHeight: 14, weights: [0, 5.2, 0] }
  const fit = layout(board)
  assert.ok(fit.fontSize > 14 && !fit.scrollX && !fit.scrollY)
  assert.equal(fit.widths[1], Math.ceil(5.2 * fit.fontSize + 12))
  assert.equal(fit.widths[2], Math.ceil(3 * fit.fontSize + 12))
  const larger = {
    widths: fit.widths.map((_, index) => (index === 1 ? 5.2 : 3) * (fit.fontSize + 1) + 12),
    card: (fit.fontSize + 1) * 1.25 + 26,
  }
  const width = larger.widths.reduce((sum, each) => sum + each) + 2 * fit.aisleWidth + 9 * fit.gap
  assert.ok(width > board.width || 6 * larger.card + 5 * fit.gap + 50 > board.height, 'a larger type would fit too')

  const tiny = layout({ width: 50, height: 40, columns: 8, rows: 6 })
  assert.deepEqual([tiny.fontSize, tiny.scrollX, tiny.scrollY, Math.min(...tiny.widths), tiny.cardHeight], [14, true, true, 54, 34])
  assert.throws(() => layout({ ...board, width: 0 }), /Invalid seat viewport/)
})
