import type { PictureSize } from '../../../desktop/shared/pictures'
import type { PersonDetection } from '../../shared/person-detection'

/** One counted picture, as the list shows it. */
export interface CountedFrame {
  /** Where in the video the picture is. */
  timeMs: number
  /** The number that the program has given the picture of a video, or else words that name it. */
  frameIndex: number | string
  personCount: number
  detections: readonly (PersonDetection & { trackId?: number; missed?: number })[]
  imageSize?: PictureSize
  tilesUsed: number
  headCount?: number
  bodySupplementCount: number
  /** How many people the program itself has counted, if they are followed from picture to picture. */
  detectorPersonCount?: number
}

/** What somebody has corrected in a picture. */
export interface Annotations {
  /** The indexes of detections that show nobody, in ascending order. */
  falsePositiveIndexes: readonly number[]
  /** Where somebody was missed, in pixels of the picture. */
  missedPoints: readonly { x: number; y: number }[]
}

export const NONE: Annotations = { falsePositiveIndexes: [], missedPoints: [] }

/** Where a picture lies in a viewer that shows it whole. */
export function fitPicture(viewer: PictureSize, picture: PictureSize) {
  const scale = Math.min(viewer.width / picture.width, viewer.height / picture.height)
  return { scale, left: (viewer.width - picture.width * scale) / 2, top: (viewer.height - picture.height * scale) / 2 }
}

/** A press on the picture: on a box it says that nobody is there, or takes that back; elsewhere that somebody was missed. */
export function annotate(frame: CountedFrame, known: Annotations, x: number, y: number): Annotations {
  // Where boxes lie over each other, the last one is on top.
  const pressed = frame.detections
    .map(({ bbox }) => !!bbox && x >= bbox[0] && x <= bbox[2] && y >= bbox[1] && y <= bbox[3])
    .lastIndexOf(true)
  if (pressed < 0) return { ...known, missedPoints: [...known.missedPoints, { x: round(x), y: round(y) }] }
  const others = known.falsePositiveIndexes.filter((index) => index !== pressed)
  const isTakenBack = others.length < known.falsePositiveIndexes.length
  return { ...known, falsePositiveIndexes: isTakenBack ? others : [...others, pressed].sort((one, other) => one - other) }
}

/** The key by which the annotations of a picture are found again. */
export const frameKey = ({ frameIndex, timeMs }: CountedFrame) =>
  typeof frameIndex === 'number' ? `frame:${frameIndex}` : `time:${timeMs}`

/** The corrected pictures, from which the counting program can learn. */
export function trainingSamples(frames: readonly CountedFrame[], annotations: ReadonlyMap<string, Annotations>) {
  return frames.flatMap((frame) => {
    const marks = annotations.get(frameKey(frame)) ?? NONE
    if (marks.falsePositiveIndexes.length + marks.missedPoints.length === 0) return []
    const { frameIndex, timeMs, imageSize, detections } = frame
    return [{ frameIndex, timeMs, imageSize, detections, annotations: marks }]
  })
}

const round = (value: number) => Math.round(value * 100) / 100
