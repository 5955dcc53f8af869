import { type DayPart, dayPart, isSamePart, momentIn, type RecordsNow } from '../../attendance/shared/records-now'
import type { Pupil } from '../../class-data/shared/pupils'
import { between, first, firstText, text } from '../../desktop/shared/read'
import { type AttendanceStatus, isNews, type Known, type Mark, markAfterLook, markBeside, statusOf } from './attendance-mark'
import type { SmartAttendanceResult, SmartAttendanceResultSubmission, StoredSnapshot, StudentCrop } from './channels'
import type { PersonDetectionResult, SeatedDetection, SeatMapping } from './person-detection'
import type { SmartAttendanceSession } from './session'

export type { AttendanceStatus }

/** In the order in which they are always named. */
export const statusText: Readonly<Record<AttendanceStatus, string>> = {
  unknown: '未确认',
  present: '出勤',
  absent: '缺勤',
  late: '迟到',
  leave: '请假',
}

/** One of the class, and how the roll call has them. */
export interface Attendee {
  pupil: Pupil
  /** What the roll call has said of them. */
  mark?: Mark
  /** By that mark, or else by the school's record. */
  status: AttendanceStatus
  /** From 0 to 1, when the camera has said so. */
  confidence: number | null
  /** The address of their picture, cut out of the room's. */
  portrait: string
}

export type CropTally = { generated: number; uploaded: number; failed: number; unmatched: number }

/**
 * One taking of the roll. Whatever begins anew, another session or a test that ends, gets a new one: what still runs for
 * the old one then changes nothing that is on view or sent.
 */
export interface RollCall {
  /** Pushed again whenever its window is used again. */
  session: SmartAttendanceSession
  /** For which it is taken. */
  readonly time: DayPart
  /** The name of the picture or video that stands in for the camera; such a test is sent only when somebody says so twice. */
  readonly testMedia: string
  attendees: readonly Attendee[]
  /** The latest that the camera has said of each pupil, by their ids. */
  readonly found: Map<string, SeatedDetection>
  /** How the school has the class in this part of the day. */
  records: RecordsNow
  /** The school has told all that it has. */
  isAsked: boolean
  mapping?: SeatMapping
  /** When the picture was taken that the results come from. */
  detectedAt: string
  personCount: number
  matched: number
  cropUpload: CropTally | null
  snapshot?: StoredSnapshot
  annotatedSnapshotUrl: string
}

export function beginRollCall({
  session,
  time,
  pupils = [],
  testMedia = '',
}: Pick<RollCall, 'session' | 'time'> & { pupils?: readonly Pupil[]; testMedia?: string }): RollCall {
  return {
    session,
    time,
    testMedia,
    attendees: pupils.map((pupil) => unconfirmed(pupil)),
    found: new Map(),
    records: {},
    isAsked: false,
    detectedAt: '',
    personCount: 0,
    matched: 0,
    cropUpload: null,
    annotatedSnapshotUrl: '',
  }
}

const unconfirmed = (pupil: Pupil): Attendee => ({ pupil, status: 'unknown', confidence: null, portrait: '' })

/** What the school knows a pupil by; empty for a row that names nobody. */
export const studentIdOf = ({ record }: Pupil) => firstText(record, 'id', 'studentId', 'student_id')

/** A session is pushed again whenever its window is used again: only another class or session begins anew. */
export const isSameRollCall = (one: SmartAttendanceSession, other: SmartAttendanceSession) =>
  one.classId === other.classId && one.sessionId === other.sessionId

/** Changes attendees' marks; whatever the school has newer records of counts as they say. */
function changeMarks(call: RollCall, change: (attendee: Attendee, known: Known) => Partial<Attendee>): void {
  call.attendees = call.attendees.map((attendee) => {
    const record = call.records[studentIdOf(attendee.pupil)]
    const changed = { ...attendee, ...change(attendee, { mark: attendee.mark, record }) }
    const known = { mark: markBeside({ mark: changed.mark, record }), record }
    return { ...changed, mark: known.mark, status: statusOf(known) }
  })
}

/** When somebody or the camera looked at the class, and what was known of the school's records then. */
export type Look = { at: number } & Pick<RollCall, 'records' | 'isAsked'>
export const lookAt = ({ records, isAsked }: RollCall, at: number): Look => ({ at, records, isAsked })

/** What a mark is made over that comes from this look. */
const over = ({ records, isAsked }: Look, { pupil }: Attendee) => records[studentIdOf(pupil)] ?? (isAsked ? null : undefined)

/** The class list has changed: everybody keeps what is known of them. */
export function changePupils(call: RollCall, pupils: readonly Pupil[]): void {
  const known = new Map(call.attendees.map((attendee) => [studentIdOf(attendee.pupil), attendee]))
  known.delete('')
  call.attendees = pupils.map((pupil) => ({ ...(known.get(studentIdOf(pupil)) ?? unconfirmed(pupil)), pupil }))
  changeMarks(call, () => ({}))
}

/**
 * Takes over how the school has the class. Where it could tell only who is on leave, since it cannot be asked just now, the
 * others stay as they were.
 */
export function noteRecords(call: RollCall, records: RecordsNow, isComplete: boolean): void {
  const staying = Object.entries(call.records).filter(([id, known]) => {
    const told = records[id]
    return !isComplete && (told ? !isNews(told, known) : known.status !== 'leave')
  })
  call.records = { ...records, ...Object.fromEntries(staying) }
  call.isAsked ||= isComplete
  changeMarks(call, () => ({}))
}

/** Somebody at the board says how these pupils are: whom they have chosen, or all at once. */
export function correct(
  call: RollCall,
  status: AttendanceStatus,
  isMeant: (attendee: Attendee) => boolean,
  { at, isForAll = false }: { at: number; isForAll?: boolean },
): void {
  const by = isForAll ? 'everybody' : 'hand'
  const look = lookAt(call, at)
  changeMarks(call, (attendee) => (isMeant(attendee) ? { mark: { status, by, at, over: over(look, attendee) } } : {}))
}

/** Whether somebody at the board has said how a pupil is. */
export const isByHand = ({ mark }: Attendee) => mark !== undefined && mark.by !== 'camera'

/** What has been said of the class, to go on with on a page that begins anew. Pictures are not kept. */
export interface RollCallMarks extends DayPart {
  marks: readonly (Pick<Attendee, 'mark' | 'confidence'> & { id: string })[]
}

/** Null when nothing has been said. A session of the school's own, and a test, end with their window. */
export function marksOf({ session, testMedia, time, attendees }: RollCall): RollCallMarks | null {
  const marks = attendees
    .filter(({ pupil, mark }) => mark && studentIdOf(pupil))
    .map(({ pupil, mark, confidence }) => ({ id: studentIdOf(pupil), mark, confidence }))
  return session.sessionId || testMedia || !marks.length ? null : { ...time, marks }
}

/** Gives them back to a roll call of the same part of the day, where nobody has said anything else meanwhile. */
export function takeMarks(call: RollCall, { marks, ...time }: RollCallMarks): void {
  if (!isSamePart(time, call.time) || call.session.sessionId || call.testMedia) return
  const known = new Map(marks.map(({ id, ...said }) => [id, said]))
  changeMarks(call, (attendee) => (attendee.mark ? {} : { ...known.get(studentIdOf(attendee.pupil)) }))
}

/** Whether something was said that the school does not have yet. */
export const hasUnsentMarks = ({ attendees }: RollCall) => attendees.some(({ mark }) => mark && !mark.isSent)

/**
 * Takes over what a picture says. Whom it does not speak of stays as before, and so does whoever was registered since it was
 * taken.
 */
export function applyDetection(call: RollCall, results: readonly SeatedDetection[], look: Look): void {
  const fresh = new Map(results.map((result) => [result.studentId, result]))
  fresh.delete('')
  for (const [id, result] of fresh) call.found.set(id, result)
  changeMarks(call, (attendee, known) => {
    const result = fresh.get(studentIdOf(attendee.pupil))
    if (!result) return {}
    const { status, confidence } = result
    const seen = { confidence: confidence ?? attendee.confidence, portrait: '' }
    return status ? { ...seen, mark: markAfterLook(known, { status, at: look.at, over: over(look, attendee) }) } : seen
  })
}

/** Adds pupils' pictures to what was found. Meanwhile somebody may have corrected a status: it stays. */
export function addPortraits(call: RollCall, results: readonly SeatedDetection[], crops: readonly StudentCrop[]): void {
  for (const result of results) if (result.studentId) call.found.set(result.studentId, result)
  const portraits = new Map(crops.map(({ studentId, imageBase64 }) => [studentId, imageBase64]))
  call.attendees = call.attendees.map((attendee) => ({
    ...attendee,
    portrait: portraits.get(studentIdOf(attendee.pupil)) ?? attendee.portrait,
  }))
}

export type RollCallSummary = Record<AttendanceStatus | 'total', number>

export function summarize({ attendees }: Pick<RollCall, 'attendees'>): RollCallSummary {
  const summary = { total: attendees.length, present: 0, absent: 0, late: 0, leave: 0, unknown: 0 }
  for (const { status } of attendees) summary[status] += 1
  return summary
}

/**
 * What a series says as a whole: where the program names nobody for all of its pictures, the one that stands for them does.
 * `pictures` is how many were sent.
 */
export function wholeOf(result: PersonDetectionResult, pictures: number) {
  const analyzed = result.framesAnalyzed || result.frames.length || 1
  const representative = between(Math.round(result.representativeFrameIndex ?? analyzed - 1), 0, pictures - 1)
  const frame = result.frames[representative]
  const detections = result.detections.length ? result.detections : (frame?.detections ?? [])
  const personCount = result.personCount ?? frame?.rawPersonCount ?? frame?.personCount ?? detections.length
  const results = result.results.length ? result.results : (frame?.results ?? [])
  const matched = result.seatMapping.matched || results.filter(({ status }) => status === 'present').length
  return { representative, matched, result: { ...result, detections, personCount, results } }
}

/** What the school gets in the end. `review` leaves the last word to the teacher. */
export function submissionOf(call: RollCall, { review, now }: { review: boolean; now: number }): SmartAttendanceResultSubmission {
  const { session, testMedia, snapshot, mapping, annotatedSnapshotUrl } = call
  const isTest = testMedia !== ''
  const snapshotUrl = snapshot?.url ?? ''
  return {
    ...referenceOf(session),
    finalize: !review,
    reviewRequired: review,
    ...(isSamePart(dayPart(now), call.time) ? {} : { takenAt: firstMarkAt(call, now) }),
    ...(isTest ? { sessionType: 'smart_attendance_import_test', operatorCode: 'desktop_import_confirmed' } : {}),
    results: call.attendees
      .filter((attendee) => !isOnRecord(call, attendee))
      .map((attendee) => ({ ...resultOf(call, attendee), snapshotUrl, annotatedSnapshotUrl })),
    summary: {
      ...summarize(call),
      snapshotUrl,
      snapshotCapturedAt: snapshot?.capturedAt || call.detectedAt,
      snapshotExpiresAt: snapshot?.expiresAt ?? '',
      snapshotEvidenceFrame: snapshot?.evidenceFrame ?? false,
      annotatedSnapshotUrl,
      cropUpload: call.cropUpload,
      aiPersonCount: call.personCount,
      aiSeatMatchedCount: call.matched,
      secondaryAttempted: mapping?.secondaryAttempted ?? 0,
      secondaryRecovered: mapping?.secondaryRecovered ?? 0,
      gridOutlierCount: mapping?.unassignedDetections ?? 0,
      autoMode: session.autoMode,
      localSimulation: isTest,
      importedMediaName: testMedia,
      manuallyCorrectedCount: call.attendees.filter(isByHand).length,
      reviewRequired: review,
    },
  }
}

/** A session of the school's own wants to hear of everybody. */
function isOnRecord({ session, records }: RollCall, { pupil, status, mark }: Attendee): boolean {
  return mark?.isSent || (!session.sessionId && status === records[studentIdOf(pupil)]?.status)
}

/** A roll that is sent a little later still belongs to its own part of the day. */
function firstMarkAt({ time, attendees }: RollCall, now: number): number {
  return momentIn(time, Math.min(now, ...attendees.flatMap(({ mark }) => (mark && !mark.isSent ? mark.at : []))))
}

/** Notes what the school has taken of a submission, pupil by pupil. */
export function noteStored(call: RollCall, { results }: Pick<SmartAttendanceResultSubmission, 'results'>, left: readonly string[]): void {
  const stored = new Map(results.filter(({ studentId }) => !left.includes(studentId)).map(({ studentId, status }) => [studentId, status]))
  changeMarks(call, ({ pupil, mark }) =>
    mark && stored.get(studentIdOf(pupil)) === mark.status ? { mark: { ...mark, isSent: true } } : {},
  )
}

function resultOf(call: RollCall, attendee: Attendee): SmartAttendanceResult {
  const { pupil, status, confidence } = attendee
  const studentId = studentIdOf(pupil)
  const found = call.found.get(studentId)
  const isTest = call.testMedia !== ''
  const told = (name: string) => firstText(found, name) || firstText(found?.metadata, name)
  const seen = {
    cropImageUrl: storedCropUrl(found),
    capturedAt: told('capturedAt') || call.detectedAt,
    croppedAt: told('croppedAt'),
    seatNumber: firstText(pupil.record, 'seat_number', 'seatNumber') || (found?.seatNumber ?? ''),
  }
  return {
    studentId,
    studentName: pupil.name,
    status,
    confidence,
    ...seen,
    seatLabel: found?.seatLabel ?? '',
    source: isTest ? 'desktop_import_test' : 'desktop_camera',
    metadata: {
      ...found?.metadata,
      ...seen,
      localSimulation: isTest,
      importedMediaName: call.testMedia,
      manuallyCorrected: isByHand(attendee),
    },
    remarks: isTest ? '桌面端导入媒体模拟检测，经人工确认后上传' : null,
  }
}

/** Tells the school how far the roll call has come: whom the picture shows. Undefined while it shows nobody. */
export function progressOf(
  call: RollCall,
  { results, detections, seatMapping, personCount }: PersonDetectionResult,
  progressPhase: 'detected' | 'crops',
  now: number,
): SmartAttendanceResultSubmission | undefined {
  const progressUpdatedAt = new Date(now).toISOString()
  const seen = results.flatMap((result) => {
    const { status } = result
    if (status !== 'present' && status !== 'late' && status !== 'leave') return []
    const cropImageUrl = storedCropUrl(result)
    const metadata = { ...result.metadata, cropImageUrl, progressPhase, progressUpdatedAt }
    return [{ ...result, status, source: text(result.source) || 'desktop_camera', cropImageUrl, metadata }]
  })
  if (!seen.length) return undefined
  return {
    ...referenceOf(call.session),
    progressOnly: true,
    finalize: false,
    reviewRequired: true,
    results: seen,
    summary: {
      progressPhase,
      progressDetectedCount: seen.length,
      progressCropCount: call.cropUpload?.uploaded ?? 0,
      cropUpload: call.cropUpload,
      aiPersonCount: personCount || detections.length,
      aiSeatMatchedCount: seatMapping.matched || seen.length,
      reviewRequired: true,
    },
  }
}

const referenceOf = ({ sessionId, classId, schoolId, teacherName }: SmartAttendanceSession) => ({
  sessionId,
  classId,
  schoolId,
  teacherName,
})

/** Where the school itself keeps pupils' pictures. */
export const STORED_CROPS = '/uploads/smart-attendance/'

/** A picture that has stayed on this PC has no address for others. */
function storedCropUrl(found: SeatedDetection | undefined): string {
  const urls = [first(found, 'cropImageUrl', 'crop_image_url'), found?.metadata.cropImageUrl].map(text)
  return urls.find((url) => url.startsWith(STORED_CROPS)) ?? urls.find((url) => url && !/^(data|blob):/.test(url)) ?? ''
}
