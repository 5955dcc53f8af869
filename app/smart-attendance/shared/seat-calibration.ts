import { layoutOf } from '../../class-data/shared/seat-plan'
import { between, type Fields, fields, first, firstPresent, firstText, isFields, list, number } from '../../desktop/shared/read'
import { setting } from '../../desktop/shared/setting'

/** A place in the picture, as parts of its width and height. */
export type PicturePoint = { x: number; y: number }

/** A seat, counted from 1, and where the camera sees it. */
export type SeatAnchor = PicturePoint & { row: number; col: number }

/** The corners clockwise from the back left, in the order in which people mark them. */
export const CORNERS = ['topLeft', 'topRight', 'bottomRight', 'bottomLeft'] as const
export type SeatCorner = (typeof CORNERS)[number]

/** Where the seats of a class lie in the camera's picture: four corners of them all, or at least four single ones. */
export interface SmartAttendanceCalibration {
  version: 1
  corners: Record<SeatCorner, PicturePoint | null>
  anchors: readonly SeatAnchor[]
  // What the counting program takes for the room between the seats.
  aisleWeight: number
  cellPadding: number
  frontRowAtBottom: boolean
  /** The picture shows the room from the other side than the seating plan. */
  cameraMirrored: boolean
  updatedAt: string
}

export interface StoredCalibration extends SmartAttendanceCalibration {
  schoolId: string
  cameraId: string
  layoutSignature: string
}

/** What a calibration is for: all classes of a school that sit alike in front of the same camera share one. */
export interface CalibrationPlace {
  schoolId: string
  cameraId: string
  /** As the class's data has it, or its `layout` alone. */
  seatLayout: unknown
}

/** The part of a calibration that the page knows. Everything else gets its usual value. */
export type CalibrationInput = Partial<Pick<SmartAttendanceCalibration, 'corners' | 'anchors' | 'frontRowAtBottom' | 'cameraMirrored'>>

export const FEWEST_ANCHORS = 4

/** The stored calibrations, by `smartAttendanceCalibrationKey`. */
export const cameraCalibrations = setting<Readonly<Record<string, unknown>>>('smartAttendanceCameraCalibrationsV1', fields)

/** Reads a calibration; undefined when it does not say where the seats are. */
export function normalizeSmartAttendanceCalibration(raw: unknown, now: number): SmartAttendanceCalibration | undefined {
  const given = fields(raw)
  const named = isFields(given.corners) ? given.corners : given
  const corner = (camelCase: SeatCorner) =>
    readPoint(named[camelCase] ?? named[camelCase.replace(/[A-Z]/, (letter) => `_${letter.toLowerCase()}`)])
  const corners = Object.fromEntries(CORNERS.map((name) => [name, corner(name)])) as SmartAttendanceCalibration['corners']
  const anchors = readAnchors(first(given, 'anchors', 'seatAnchors'))
  if (anchors.length < FEWEST_ANCHORS && CORNERS.some((name) => !corners[name])) return undefined
  return {
    version: 1,
    corners,
    anchors,
    aisleWeight: between(numberOr(0.34, firstPresent(given, 'aisleWeight', 'aisle_weight')), 0.08, 1),
    cellPadding: between(numberOr(0.08, firstPresent(given, 'cellPadding', 'cell_padding')), 0, 0.22),
    frontRowAtBottom: given.frontRowAtBottom !== false,
    cameraMirrored: given.cameraMirrored !== false,
    updatedAt: new Date(now).toISOString(),
  }
}

/** The shape of a seating plan, without who sits where. */
export function smartAttendanceLayoutSignature(seatLayout: unknown): string {
  const layout = layoutOf(seatLayout)
  const count = (value: unknown) => Math.max(0, numberOr(0, value))
  const aisles = list(first(layout, 'aislePositions', 'aisle_positions'))
    .map(number)
    .filter((position) => Number.isFinite(position) && position > 0)
    .sort((one, other) => one - other)
  const podium = (firstText(layout, 'podiumPosition', 'podium_position') || 'top').toLowerCase()
  return `r${count(layout.rows)}-c${count(layout.cols)}-a${aisles.join(',') || 'none'}-p${podium}`
}

export function smartAttendanceCalibrationKey({ schoolId, cameraId, seatLayout }: CalibrationPlace): string {
  return [schoolId || 'unknown-school', cameraId || 'default-camera', smartAttendanceLayoutSignature(seatLayout)].join('|')
}

/** A later anchor of the same seat takes the place of the earlier one. */
function readAnchors(said: unknown): SeatAnchor[] {
  const anchors = new Map<string, SeatAnchor>()
  for (const anchor of list(said)) {
    const row = number(first(anchor, 'row', 'rowNumber', 'row_number'))
    const col = number(first(anchor, 'col', 'colNumber', 'col_number'))
    const point = readPoint(anchor)
    if (point && [row, col].every((place) => Number.isInteger(place) && place >= 1)) anchors.set(`${row} ${col}`, { row, col, ...point })
  }
  return [...anchors.values()]
}

function readPoint(said: unknown): PicturePoint | null {
  const [x, y] = (Array.isArray(said) ? said : [(said as Fields | null)?.x, (said as Fields | null)?.y]).map(number)
  if (x === undefined || y === undefined || !Number.isFinite(x) || !Number.isFinite(y)) return null
  return { x: between(x, 0, 1), y: between(y, 0, 1) }
}

function numberOr(otherwise: number, value: unknown): number {
  const given = number(value)
  return Number.isFinite(given) ? given : otherwise
}
