import type { PictureSize } from '../../desktop/shared/pictures'
import { type Fields, fields, first, firstPresent, firstText, list, number, text } from '../../desktop/shared/read'

// What the person-counting program is asked, and what it says. It comes from elsewhere: its answer is read once, here.

/** Left, top, right and bottom: in pixels of the picture, or as parts of it when none is above 1.5. */
export type Box = readonly [number, number, number, number]
export type Point = readonly [number, number]

/** Somebody in the picture. */
export interface PersonDetection {
  bbox?: Box
  score: number
  className: 'head' | 'person'
  /** Counted from 1 in each picture. */
  pointId: number
  /** False for what only looks like a person. */
  counted: boolean
}

/** What the picture says of one pupil. Whatever else the program told of them goes on to the school. */
export interface SeatedDetection {
  studentId: string
  studentName: string
  /** Empty when the program does not decide. */
  status: '' | 'unknown' | 'present' | 'absent' | 'late' | 'leave'
  confidence: number | null
  seatLabel: string
  seatNumber: string
  bbox?: Box
  cropBox?: Box
  metadata: DetectionMetadata
  readonly [further: string]: unknown
}

export interface DetectionMetadata {
  bbox?: Box
  cropBox?: Box
  pointId?: number
  detectionCenter?: Point
  /** Which of the pictures that were sent the boxes belong to. */
  evidenceFrameIndex?: number
  readonly [further: string]: unknown
}

export interface SeatMapping {
  enabled: boolean
  /** Whether an empty seat means that somebody is missing. */
  absenceReliable: boolean
  /** How many pupils were found on their seats. */
  matched: number
  mode: string
  secondaryAttempted: number
  secondaryRecovered: number
  unassignedDetections: number
  /** People away from all seats. */
  outliers: readonly Point[]
}

/** What was found in one picture. What the program did not say is missing. */
export interface DetectionFrame {
  imageSize?: PictureSize
  personCount?: number
  rawPersonCount?: number
  headCount?: number
  bodySupplementCount?: number
  rawDetectionCount?: number
  tilesUsed?: number
  detections: readonly PersonDetection[]
  results: readonly SeatedDetection[]
  seatMapping: SeatMapping
  /** Where in the video the picture is, if it is from one. */
  frameIndex?: number
  timeMs?: number
}

/** What was found in a picture, a series of them, or a video. */
export interface PersonDetectionResult extends DetectionFrame {
  success: true
  /** Whether a certain pupil may be taken for absent. */
  specificAbsenceAvailable: boolean
  maxPersonCount?: number
  minPersonCount?: number
  frames: readonly DetectionFrame[]
  framesAnalyzed?: number
  /** Which of the pictures that were sent stands for all of them. */
  representativeFrameIndex?: number
  rawSampleCounts: readonly number[]
  /** How the places of single seats agreed over a series. */
  seatwiseShadow?: { applied: boolean; coverage: number; reasons: readonly string[]; disagreementCount: number }
  /** How the program ran, for whoever has to find out. */
  runtime: Fields
}

export type PersonDetectionAnswer =
  | PersonDetectionResult
  | {
      success: false
      /** `ai-busy`, `model-missing` and the like; may be empty. */
      reason: string
      message: string
      attemptedRunners?: readonly string[]
    }

/** Finds a class's pupils in pictures of the room. */
export interface PersonDetectionRequest {
  classId: string
  /** JPEG data URLs in the order in which they were taken. Two or more are a series. */
  images: readonly string[]
  /** The class, with ids and names. */
  students: readonly unknown[]
  /** With `cameraCalibration` once the seats are calibrated. */
  seatLayout?: unknown
  detectorMode?: 'p2pnet' | 'head-fused' | 'person'
  scoreThreshold?: number
  tileMode?: TileMode
  /** Into how many parts each side of a picture is cut: 4 to 7. */
  tileGrid?: number
  countMode?: 'fused' | 'head' | 'p2pnet'
  seatwiseMode?: 'on' | 'off' | 'shadow'
  /** The program may leave out pictures of a series that it does not need. */
  adaptiveSequence?: boolean
  /** Set when a classroom session watches the class: the job is given up as soon as the session ends. */
  purpose?: 'reading-observation'
}

export type TileMode = 'auto' | 'adaptive' | 'on' | 'off'

/** Counts people, without saying who they are. */
export interface PersonCountRequest {
  /** A JPEG data URL; either this or a video. */
  imageBase64?: string
  videoPath?: string
  detectorMode?: 'person' | 'head-fused'
  scoreThreshold?: number
  tileMode?: TileMode
  tileGrid?: number
  countMode?: 'fused' | 'head'
  // For videos.
  startSeconds?: number
  endSeconds?: number
  maxFrames?: number
  sampleIntervalSeconds?: number
  timeoutMs?: number
}

/** Reads the program's answer, whatever it is. Only an explicit success counts. */
export function readDetectionResult(output: unknown): PersonDetectionAnswer {
  const said = fields(output)
  if (said.success !== true) return { success: false, reason: text(said.reason), message: text(said.message) }
  const frame = readFrame(said)
  const { seatwiseShadow } = said
  const quality = fields(fields(seatwiseShadow).quality)
  return {
    ...frame,
    success: true,
    specificAbsenceAvailable: frame.seatMapping.enabled && frame.seatMapping.absenceReliable,
    maxPersonCount: amount(said.maxPersonCount),
    minPersonCount: amount(said.minPersonCount),
    frames: list(said.frames).map(readFrame),
    framesAnalyzed: amount(said.framesAnalyzed),
    representativeFrameIndex: amount(said.representativeFrameIndex),
    rawSampleCounts: list(said.rawSampleCounts).map((count) => amount(count) ?? 0),
    seatwiseShadow: seatwiseShadow
      ? {
          applied: fields(seatwiseShadow).applied === true,
          coverage: amount(quality.coverage) ?? 0,
          reasons: list(quality.reasons).map(text).filter(Boolean),
          disagreementCount: amount(fields(seatwiseShadow).disagreementCount) ?? 0,
        }
      : undefined,
    runtime: fields(said.runtime),
  }
}

function readFrame(said: unknown): DetectionFrame {
  const frame = fields(said)
  return {
    imageSize: readSize(first(frame, 'imageSize', 'image_size')),
    personCount: amount(frame.personCount),
    rawPersonCount: amount(frame.rawPersonCount),
    headCount: amount(frame.headCount),
    bodySupplementCount: amount(frame.bodySupplementCount),
    rawDetectionCount: amount(frame.rawDetectionCount),
    tilesUsed: amount(frame.tilesUsed),
    detections: list(frame.detections).map(readDetection),
    results: list(frame.results).map(readSeated),
    seatMapping: readSeatMapping(frame.seatMapping),
    frameIndex: amount(frame.frameIndex),
    timeMs: amount(frame.timeMs),
  }
}

function readDetection(said: unknown, index: number): PersonDetection {
  const { bbox, score, className, pointId, counted, state } = fields(said)
  return {
    bbox: readBox(bbox),
    score: amount(score) ?? 0,
    className: className === 'head' ? 'head' : 'person',
    pointId: amount(pointId) || index + 1,
    counted: counted !== false && state !== 'visual-candidate',
  }
}

const STATUSES = ['unknown', 'present', 'absent', 'late', 'leave'] as const

function readSeated(said: unknown): SeatedDetection {
  const entry = fields(said)
  const metadata = fields(entry.metadata)
  return {
    ...entry,
    studentId: firstText(entry, 'studentId', 'student_id'),
    studentName: firstText(entry, 'studentName', 'student_name'),
    status: STATUSES.find((status) => status === entry.status) ?? '',
    confidence: amount(entry.confidence) ?? null,
    seatLabel: firstText(entry, 'seatLabel', 'seat_label'),
    seatNumber: firstText(entry, 'seatNumber', 'seat_number'),
    bbox: readBox(entry.bbox),
    cropBox: readBox(entry.cropBox),
    metadata: {
      ...metadata,
      bbox: readBox(metadata.bbox),
      cropBox: readBox(metadata.cropBox),
      pointId: amount(metadata.pointId),
      detectionCenter: readPoint(metadata.detectionCenter),
      evidenceFrameIndex: amount(metadata.evidenceFrameIndex),
    },
  }
}

function readSeatMapping(said: unknown): SeatMapping {
  const mapping = fields(said)
  return {
    enabled: mapping.enabled === true,
    absenceReliable: mapping.absenceReliable === true,
    matched: amount(mapping.matched) ?? 0,
    mode: text(mapping.mode),
    secondaryAttempted: amount(mapping.secondaryAttempted) ?? 0,
    secondaryRecovered: amount(mapping.secondaryRecovered) ?? 0,
    unassignedDetections: amount(mapping.unassignedDetections) ?? 0,
    outliers: list(mapping.outliers).flatMap((outlier) => {
      const center = readPoint(fields(outlier).center)
      return center ? [center] : []
    }),
  }
}

function readSize(said: unknown): PictureSize | undefined {
  const width = amount(firstPresent(said, 'width'))
  const height = amount(firstPresent(said, 'height'))
  return width && height ? { width, height } : undefined
}

const readBox = (said: unknown) => readNumbers(said, 4) as Box | undefined
const readPoint = (said: unknown) => readNumbers(said, 2) as Point | undefined

function readNumbers(said: unknown, length: number): number[] | undefined {
  const numbers = list(said).map(number)
  return numbers.length === length && numbers.every(Number.isFinite) ? numbers : undefined
}

function amount(value: unknown): number | undefined {
  const given = number(value)
  return Number.isFinite(given) ? given : undefined
}
