import type { PictureSize } from '../../desktop/shared/pictures'
import { between } from '../../desktop/shared/read'
import type { Box, DetectionFrame, PersonDetection, PersonDetectionResult, SeatedDetection } from './person-detection'

// What is cut out of the room's picture and drawn into it, so that a teacher can check the results.

/** The greatest size of a portrait. */
const PORTRAIT: PictureSize = { width: 160, height: 200 }

/** A box of the program in pixels of the picture at hand, which may be larger or smaller than what the program saw. */
export function boxInPicture(box: Box | undefined, picture: PictureSize, seen: PictureSize = picture): Box | undefined {
  if (!box) return undefined
  const isShare = box.every((value) => value >= 0 && value <= 1.5)
  const across = isShare ? picture.width : picture.width / seen.width
  const down = isShare ? picture.height : picture.height / seen.height
  return [box[0] * across, box[1] * down, box[2] * across, box[3] * down]
}

/** Head and shoulders around a head. Who sits lower in the picture is nearer to the camera, and larger. */
export function portraitAround([left, top, right, bottom]: Box, { width, height }: PictureSize): Box {
  const [x, y] = [(left + right) / 2, (top + bottom) / 2]
  const nearness = between(y / height, 0, 1)
  const wide = width * (0.046 + 0.028 * nearness)
  const high = height * (0.086 + 0.052 * nearness)
  return [x - 0.5 * wide, y - 0.42 * high, x + 0.5 * wide, y + 0.58 * high]
}

/** Which part of its picture shows a pupil, in whole pixels within it. Undefined when the program did not say where they are. */
export function portraitBox({ metadata, ...own }: SeatedDetection, picture: PictureSize, seen?: PictureSize): Box | undefined {
  const head = boxInPicture(metadata.bbox ?? own.bbox, picture, seen)
  const box = boxInPicture(metadata.cropBox ?? own.cropBox, picture, seen) ?? (head && portraitAround(head, picture))
  if (!box) return undefined
  const left = between(Math.round(box[0]), 0, picture.width - 1)
  const top = between(Math.round(box[1]), 0, picture.height - 1)
  return [left, top, between(Math.round(box[2]), left + 1, picture.width), between(Math.round(box[3]), top + 1, picture.height)]
}

export function portraitSize([left, top, right, bottom]: Box): PictureSize {
  const [width, height] = [right - left, bottom - top]
  const scale = Math.min(1, PORTRAIT.width / width, PORTRAIT.height / height)
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
}

/** People in a picture who are nobody of the class, as far as the program knows. */
export function countUnmatched({ detections, results }: Pick<DetectionFrame, 'detections' | 'results'>, pictureIndex: number): number {
  const claimed = new Set(
    results
      .filter(({ metadata }) => metadata.detectionCenter && (metadata.evidenceFrameIndex ?? 0) === pictureIndex)
      .map(({ metadata }) => metadata.pointId),
  )
  return detections.filter(({ pointId }) => !claimed.has(pointId)).length
}

/** Something drawn around a person. */
export type Mark = { box: Box; label: string; colour: string; lineWidth: number }

const PUPIL = '#f59e0b'
const SOMEBODY = '#22c55e'
const PERHAPS = '#38bdf8'
const UNKNOWN = '待核实'

/** What is drawn into the picture that shows the results: pupils by name, and whoever else may be there. */
export function marksOf({ results, detections, imageSize }: PersonDetectionResult, picture: PictureSize): Mark[] {
  const pupils = results.flatMap((result) => {
    const box = boxInPicture(result.metadata.bbox ?? result.bbox, picture, imageSize)
    return box ? [{ box, label: evidenceLabel(result), colour: PUPIL, lineWidth: 3 }] : []
  })
  const place = (box: Box) => box.map(Math.round).join()
  const known = new Set(pupils.map(({ box }) => place(box)))
  const others = detections.flatMap(({ bbox, counted }: PersonDetection) => {
    const box = boxInPicture(bbox, picture, imageSize)
    return box && !known.has(place(box)) ? [{ box, label: UNKNOWN, colour: counted ? SOMEBODY : PERHAPS, lineWidth: 2 }] : []
  })
  return [...pupils, ...others]
}

export function evidenceLabel({ studentName, seatNumber, seatLabel }: SeatedDetection): string {
  const seat = seatNumber ? `座号${seatNumber}` : seatLabel && `座位${seatLabel}`
  return [studentName, seat].filter(Boolean).join(' · ') || UNKNOWN
}
