import { layoutOf, readSeats } from '../../class-data/shared/seat-plan'
import { type Fields, fields, first, firstText, list, number } from '../../desktop/shared/read'
import type { SmartAttendanceCalibration } from './seat-calibration'

/** How a class sits, as the counting program takes it: it reads either spelling of a name. */
export interface CameraSeats {
  layout: Fields
  seats: readonly unknown[]
  /** Without it the program only counts. */
  cameraCalibration?: SmartAttendanceCalibration
}

/** Reads how a class sits. If pupils cannot be found by their seats, it returns a text that tells people why. */
export function readCameraSeats(seatLayout: unknown): CameraSeats | string {
  const said = layoutOf(seatLayout)
  const [rows, cols] = [number(said.rows) || 0, number(said.cols) || 0]
  const seats = list(fields(seatLayout).seats)
  if (!rows || !cols || !seats.length) return '未加载到可用座位表，AI只返回人数，不做具体学生推算。'
  if (!readSeats(seatLayout).some(({ row, col }) => row > 0 && col > 0)) return '座位表没有行列坐标，AI只返回人数，不做具体学生推算。'
  const podium = firstText(said, 'podiumPosition', 'podium_position') || 'top'
  const aisles = list(first(said, 'aislePositions', 'aisle_positions')).map(number)
  const layout = { rows, cols, podiumPosition: podium, podium_position: podium, aislePositions: aisles, aisle_positions: aisles }
  return { layout: { ...layout, ...mirrored(first(said, 'cameraMirrored', 'camera_mirrored') !== false) }, seats }
}

/** The calibration has the last word on how the camera sees the room. */
export function calibrate({ layout, seats }: CameraSeats, calibration: SmartAttendanceCalibration | undefined): CameraSeats {
  if (!calibration) return { layout, seats }
  return { layout: { ...layout, ...mirrored(calibration.cameraMirrored) }, seats, cameraCalibration: calibration }
}

const mirrored = (isMirrored: boolean) => ({ cameraMirrored: isMirrored, camera_mirrored: isMirrored })
