import { readSeats } from '../../class-data/shared/seat-plan'
import { between, firstText } from '../../desktop/shared/read'
import {
  type CalibrationInput,
  CORNERS,
  FEWEST_ANCHORS,
  type PicturePoint,
  type SeatAnchor,
  type SmartAttendanceCalibration,
} from './seat-calibration'

const cornerText = { topLeft: '后排左侧', topRight: '后排右侧', bottomRight: '前排右侧', bottomLeft: '前排左侧' } as const

/** A calibration that somebody is making: known seats, or the corners of them all, pressed in a picture of the room. */
export interface CalibrationDraft {
  mode: 'anchors' | 'corners'
  points: readonly PicturePoint[]
  anchors: readonly SeatAnchor[]
}

export const beginDraft = (inForce?: SmartAttendanceCalibration): CalibrationDraft => ({
  mode: 'anchors',
  points: [],
  anchors: inForce?.anchors ?? [],
})

/** Marks the next corner, or where a seat is; a seat that is marked again moves there. */
export function mark(draft: CalibrationDraft, { x, y }: PicturePoint, seat?: { row: number; col: number }): CalibrationDraft {
  const point = { x: between(x, 0, 1), y: between(y, 0, 1) }
  if (draft.mode === 'corners') return draft.points.length < CORNERS.length ? { ...draft, points: [...draft.points, point] } : draft
  if (!seat) return draft
  const others = draft.anchors.filter(({ row, col }) => row !== seat.row || col !== seat.col)
  return { ...draft, anchors: [...others, { row: seat.row, col: seat.col, ...point }] }
}

export const isEnough = ({ anchors, points }: CalibrationDraft) => anchors.length >= FEWEST_ANCHORS || points.length === CORNERS.length

/** What is to be saved. Corners that were not marked anew stay as they are. */
export function calibrationOf(
  { anchors, points }: CalibrationDraft,
  { layout, inForce, cameraMirrored }: { layout: unknown; inForce?: SmartAttendanceCalibration; cameraMirrored: boolean },
): CalibrationInput {
  const corners =
    points.length === CORNERS.length
      ? (Object.fromEntries(CORNERS.map((corner, index) => [corner, points[index]])) as SmartAttendanceCalibration['corners'])
      : inForce?.corners
  // The camera looks from the podium: whoever sits in front of it is at the bottom of the picture.
  const frontRowAtBottom = firstText(layout, 'podiumPosition', 'podium_position').toLowerCase() !== 'bottom'
  return { corners, anchors, frontRowAtBottom, cameraMirrored }
}

/** Tells people what to do next. */
export function helpOf({ mode, points, anchors }: CalibrationDraft): string {
  if (mode === 'anchors') {
    return `选择座位表中的一名学生，再点击画面内该学生的头部/上半身中心。已标 ${anchors.length} 个；至少 4 个可建立映射，建议 6–8 个并覆盖前后、左右和过道两侧。`
  }
  const next = CORNERS[points.length]
  return next
    ? `请点击第 ${points.length + 1} 个边界点：${cornerText[next]}。`
    : '座位区域四角已完成。建议再补充至少 4 个已知座位锚点，以校正广角和透视。'
}

/** The seats that somebody can be found on, row by row. */
export const knownSeats = (seatLayout: unknown) =>
  readSeats(seatLayout)
    .filter(({ row, col, studentId }) => row > 0 && col > 0 && studentId)
    .sort((one, other) => one.row - other.row || one.col - other.col)
