import { readFileSync } from 'node:fs'
import { fields, firstText, list, number, text } from '../../app/desktop/shared/read'
import type { ProgramCall, Programs } from './answers'

/** The pupils whose seats are empty, by their places in the class list, counted from 0. */
const EMPTY_SEATS = [4, 11]

/**
 * Counts people in the place of the program that finds them in pictures: whoever has a seat is in the picture where that
 * seat would be, except for two.
 */
export const countingPrograms = (): Programs => ({
  'person-count': (call) => JSON.stringify(call.args.includes('--students') ? findPupils(call) : countPeople(call)),
})

function findPupils(call: ProgramCall) {
  const series = argument(call, '--images-json')
  const images = series ? list(readJson(series)).map(text) : [argument(call, '--image')]
  const layoutFile = argument(call, '--seat-layout')
  const seatLayout = fields(layoutFile && readJson(layoutFile))
  const pupils = list(readJson(argument(call, '--students')))
  const seats = list(seatLayout.seats)
  const { rows, cols } = fields(seatLayout.layout)
  const size = sizeOf(images.at(-1) ?? '')
  const evidenceFrameIndex = images.length - 1
  const isCalibrated = !!seatLayout.cameraCalibration

  const found: object[] = []
  const results = pupils.flatMap((pupil, index) => {
    const studentId = firstText(pupil, 'id', 'studentId', 'student_id')
    const seat = seats.find((one) => firstText(one, 'student_id', 'studentId') === studentId)
    if (!seat) return []
    const row = number(firstText(seat, 'row_number', 'rowNumber'))
    const col = number(firstText(seat, 'col_number', 'colNumber'))
    const known = { studentId, studentName: firstText(pupil, 'student_name', 'name'), seatLabel: `${row}排${col}列` }
    if (EMPTY_SEATS.includes(index)) return [{ ...known, status: isCalibrated ? 'absent' : 'unknown', confidence: 0.7, metadata: {} }]
    const center = [(size.width * (col - 0.5)) / number(cols), size.height * (0.2 + (0.7 * (row - 0.5)) / number(rows))] as const
    const bbox = boxAround(center, 12)
    found.push({ bbox, pointId: index + 1, score: 0.93, className: 'head' })
    const metadata = { pointId: index + 1, detectionCenter: center, evidenceFrameIndex }
    return [{ ...known, status: 'present', confidence: 0.93, bbox, metadata }]
  })
  return {
    success: true,
    personCount: found.length,
    imageSize: size,
    detections: found,
    results,
    seatMapping: {
      enabled: true,
      absenceReliable: isCalibrated,
      matched: found.length,
      mode: isCalibrated ? 'calibrated' : 'automatic_grid',
    },
    ...(series && {
      framesAnalyzed: images.length,
      representativeFrameIndex: evidenceFrameIndex,
      rawSampleCounts: images.map(() => found.length),
    }),
    runtime: { engine: 'stand-in' },
  }
}

/** Three people in a row; in a video, one more in every second picture. */
function countPeople(call: ProgramCall) {
  const video = argument(call, '--video')
  const imageSize = video ? { width: 1920, height: 1080 } : sizeOf(argument(call, '--image'))
  const frame = (personCount: number) => ({
    imageSize,
    personCount,
    headCount: personCount,
    bodySupplementCount: 0,
    tilesUsed: 1,
    detections: Array.from({ length: personCount }, (_, index) => ({
      bbox: boxAround([(imageSize.width * (index + 1)) / (personCount + 1), imageSize.height / 2], imageSize.width / 16),
      score: 0.9,
      className: 'head',
    })),
  })
  if (!video) return { success: true, ...frame(3) }
  const frames = Array.from({ length: Number(argument(call, '--max-frames')) }, (_, index) => {
    const timeMs = 1000 * (Number(argument(call, '--start-seconds')) + index * Number(argument(call, '--sample-interval-seconds')))
    return { ...frame(3 + (index % 2)), timeMs, frameIndex: Math.round(timeMs / 40) }
  })
  return { success: true, personCount: 3, maxPersonCount: 4, minPersonCount: 3, framesAnalyzed: frames.length, frames }
}

const boxAround = ([x, y]: readonly [number, number], half: number) => [x - half, y - half, x + half, y + half].map(Math.round)

const argument = ({ args }: ProgramCall, name: string) => (args.includes(name) ? (args[args.indexOf(name) + 1] ?? '') : '')
const readJson = (path: string): unknown => JSON.parse(readFileSync(path, 'utf8'))

/** The size of a JPEG: goes through its segments up to the one that has it. */
function sizeOf(path: string) {
  const picture = readFileSync(path)
  for (let at = 2; at + 9 < picture.length; at += 2 + picture.readUInt16BE(at + 2)) {
    const kind = picture[at + 1] ?? 0
    if (kind >= 0xc0 && kind <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(kind)) {
      return { width: picture.readUInt16BE(at + 7), height: picture.readUInt16BE(at + 5) }
    }
  }
  throw new Error(`${path} is no JPEG`)
}
