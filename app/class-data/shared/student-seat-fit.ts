import { between } from '../../desktop/shared/read'

type SeatBoard = {
  /** The box to fill, in CSS pixels like every length here. */
  width: number
  height: number
  columns: number
  rows: number
  aisles?: number
  /** Taken by the podium and titles. */
  otherHeight?: number
  /** Taken on each card by a second line. */
  detailHeight?: number
  /** The widest name of each column, in units of the font size. */
  weights?: readonly number[]
  gapCount?: number
}

export type SeatFit = {
  fontSize: number
  widths: number[]
  cardHeight: number
  gap: number
  aisleWidth: number
  boardWidth: number
  boardHeight: number
  scrollX: boolean
  scrollY: boolean
}

/** The largest type with which a seat board fits its box. Below a legible size the board scrolls instead. */
export function layout(board: SeatBoard): SeatFit {
  const { width, height, columns, rows, aisles = 0, otherHeight = 0, detailHeight = 0, weights = [] } = board
  const { gapCount = Math.max(0, rows - 1) } = board
  if (!(width > 0 && height > 0 && isCount(columns) && isCount(rows))) throw new Error('Invalid seat viewport')

  const gap = Math.round(between(Math.min(width / 180, height / 100), 3, 7))
  const aisleWidth = Math.round(between(width / (columns * 5), 16, 28))
  const fixedWidth = aisles * aisleWidth + (columns + aisles - 1) * gap
  const units = Array.from({ length: columns }, (_, index) => {
    const weight = weights[index] ?? 0
    return weight > 0 ? weight : 3
  })

  const byWidth = (width - fixedWidth - columns * 14) / sum(units)
  const byHeight = ((height - otherHeight - gapCount * gap) / rows - 13 - detailHeight) / 1.25
  const fontSize = Math.floor(between(Math.min(byWidth, byHeight), 14, 36) * 4) / 4

  const widths = units.map((unit) => Math.max(48, Math.ceil(unit * fontSize + 12)))
  const cardHeight = Math.max(34, Math.ceil(fontSize * 1.25 + 12 + detailHeight))
  const boardWidth = sum(widths) + fixedWidth
  const boardHeight = rows * cardHeight + gapCount * gap + otherHeight
  return {
    fontSize,
    widths,
    cardHeight,
    gap,
    aisleWidth,
    boardWidth,
    boardHeight,
    scrollX: boardWidth > width,
    scrollY: boardHeight > height,
  }
}

function isCount(value: number): boolean {
  return Number.isInteger(value) && value >= 1
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0)
}
