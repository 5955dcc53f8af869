import { covers, geometry, seatNumber } from '../../class-data/shared/seat-grid-layout'
import { layoutOf } from '../../class-data/shared/seat-plan'
import { fields, first, firstPresent, firstText, list, number } from '../../desktop/shared/read'
import type { SeatChart } from './snapshot'

const LARGEST = 50
const MOST_SEATS = 1200
const LONGEST_NAME = 80

/** The class as it sits, out of what the school knows of it. Nothing without a usable layout. */
export function project(seatLayout: unknown, students: readonly unknown[]): SeatChart | null {
  const layout = layoutOf(seatLayout)
  const { rows, cols, aisles, podium, fixtures } = geometry(layout)
  const isSize = (size: number) => Number.isInteger(size) && size >= 1 && size <= LARGEST
  if (!isSize(rows) || !isSize(cols)) return null

  const roster = new Map(students.map((student) => [firstText(student, 'id', 'student_id'), student]))
  const customGrid = list(first(layout, 'customGrid', 'custom_grid'))
  const taken = new Set(fixtures.map(({ row, col }) => `${row}:${col}`))
  const isSeat = (row: number, col: number) =>
    isWithin(row, rows) && isWithin(col, cols) && !covers(podium, row, col) && list(customGrid[row - 1])[col - 1] !== false

  const seats: SeatChart['seats'] = []
  for (const seat of list(fields(seatLayout).seats).slice(0, MOST_SEATS)) {
    const row = number(firstPresent(seat, 'row_number', 'rowNumber', 'row'))
    const col = number(firstPresent(seat, 'col_number', 'colNumber', 'col'))
    const cell = `${row}:${col}`
    if (!isSeat(row, col) || taken.has(cell)) continue
    taken.add(cell)
    const student = roster.get(firstText(seat, 'student_id', 'studentId'))
    const name =
      firstText(seat, 'student_name', 'studentName') ||
      firstText(fields(seat).student, 'name') ||
      firstText(student, 'student_name', 'name')
    seats.push({ row, col, name: name.slice(0, LONGEST_NAME), number: seatNumber(seat) || seatNumber(student) })
  }
  return {
    rows,
    cols,
    aisles: [...aisles],
    podium: podium ?? null,
    podiumBottom: ['bottom', 'back'].includes(firstText(layout, 'podiumPosition', 'podium_position')),
    seats,
    ...(fixtures.length > 0 && { fixtures: fixtures.map(({ type, row, col }) => ({ type, row, col })) }),
  }
}

const isWithin = (value: number, highest: number) => Number.isInteger(value) && value >= 1 && value <= highest
