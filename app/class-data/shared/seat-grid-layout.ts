import { fields, first, firstPresent, list, number, text } from '../../desktop/shared/read'

export const fixtureLabels = { 'front-door': '前门', 'back-door': '后门', window: '窗户', aisle: '过道' } as const

export type SeatFixture = { type: keyof typeof fixtureLabels; row: number; col: number }
export type SeatPodium = { row: number; col: number; colSpan: number }

export type SeatGridGeometry = {
  rows: number
  cols: number
  /** The columns after which an aisle runs. */
  aisles: ReadonlySet<number>
  /** From left to right a seat column's number, or nothing for an aisle. */
  tracks: readonly (number | undefined)[]
  /** The track of a seat column, counted from 1. */
  column: ReadonlyMap<number, number>
  podium?: SeatPodium
  fixtures: readonly SeatFixture[]
}

/** Seats by `row:column`. */
type Occupied = { has(cell: string): boolean }

/** More columns than any chart can show; a wrong number must not fill the memory. */
const MOST_COLUMNS = 100

export function geometry(layout: unknown): SeatGridGeometry {
  const [rows, cols] = [number(fields(layout).rows), number(fields(layout).cols)]
  const positions = list(first(layout, 'aislePositions', 'aisle_positions')).map(number)
  const aisles = new Set(positions.filter((column) => isWithin(column, cols - 1)))

  const tracks: (number | undefined)[] = []
  const column = new Map<number, number>()
  for (let each = 1; each <= Math.min(cols, MOST_COLUMNS); each++) {
    column.set(each, tracks.push(each))
    if (aisles.has(each)) tracks.push(undefined)
  }

  const podium = readPodium(fields(layout).podium, rows, cols)
  const isFixture = (value: unknown): value is SeatFixture => {
    const { type, row, col } = fields(value)
    return (
      Object.keys(fixtureLabels).some((known) => known === type) && isWithin(row, rows) && isWithin(col, cols) && !covers(podium, row, col)
    )
  }
  return { rows, cols, aisles, tracks, column, podium, fixtures: list(fields(layout).fixtures).filter(isFixture) }
}

/** Whether the podium stands on a cell. */
export function covers(podium: SeatPodium | undefined, row: number, col: number): boolean {
  return podium !== undefined && row === podium.row && col >= podium.col && col < podium.col + podium.colSpan
}

/** The number of a seat. An empty one counts: the seat then shows no number. */
export function seatNumber(seat: unknown): string {
  return text(firstPresent(seat, 'seat_number', 'seatNumber', 'seat_no', 'seatNo'))
}

/** How the rows with pupils are counted in class: from the podium, without the empty ones. */
export function occupiedRowNumbers(rows: Iterable<number>, podiumBottom: boolean): Map<number, number> {
  const inOrder = [...new Set(rows)].sort((one, other) => (podiumBottom ? other - one : one - other))
  return new Map(inOrder.map((row, index) => [row, index + 1]))
}

/** The podium's `grid-column` in a grid that begins with a column of row labels. */
export function podiumColumns(column: ReadonlyMap<number, number>, { col, colSpan }: SeatPodium): string {
  return `${(column.get(col) ?? 0) + 1} / ${(column.get(col + colSpan - 1) ?? 0) + 2}`
}

/** Whether somebody sits beside the aisle after column `col`. */
export function aisleHasStudents(occupied: Occupied, row: number, col: number): boolean {
  return occupied.has(`${row}:${col}`) || occupied.has(`${row}:${col + 1}`)
}

/** The row in which each aisle is labelled: the middle one of those with pupils beside it. */
export function aisleLabelRows(aisles: Iterable<number>, rowNumbers: ReadonlyMap<number, number>, occupied: Occupied): Map<number, number> {
  const labels = new Map<number, number>()
  for (const aisle of aisles) {
    const rows = [...rowNumbers.keys()].filter((row) => aisleHasStudents(occupied, row, aisle))
    const middle = rows[Math.floor(rows.length / 2)]
    if (middle !== undefined) labels.set(aisle, middle)
  }
  return labels
}

function readPodium(value: unknown, rows: number, cols: number): SeatPodium | undefined {
  const [row, col] = [number(fields(value).row), number(fields(value).col)]
  const colSpan = number(first(value, 'colSpan', 'col_span') ?? 1)
  const fits = isWithin(row, rows) && isWithin(col, cols) && isWithin(colSpan, cols - col + 1)
  return fits ? { row, col, colSpan } : undefined
}

function isWithin(value: unknown, highest: number): value is number {
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= highest
}
