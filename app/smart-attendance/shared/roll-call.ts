import { type AttendanceSession, sessionAt, sessionForTime } from '../../attendance/shared/attendance-plans'
import type { AttendanceHistoryRecord } from '../../attendance/shared/channels'
import type { Pupil } from '../../class-data/shared/pupils'
import { chinaDate, minutes } from '../../desktop/shared/china-time'
import { between, first, firstText, text } from '../../desktop/shared/read'
import type { SmartAttendanceResult, SmartAttendanceResultSubmission, StoredSnapshot, StudentCrop } from './channels'
import type { PersonDetectionResult, SeatedDetection, SeatMapping } from './person-detection'
import type { SmartAttendanceSession } from './session'

export type AttendanceStatus = SmartAttendanceResult['status']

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
  status: AttendanceStatus
  /** From 0 to 1, when the camera has said so. */
  confidence: number | null
  /** Somebody at the board has said so. */
  manuallyCorrected: boolean
  /** A teacher has chosen this very pupil for the correction, which a later look of the camera leaves as it is. */
  isFixed: boolean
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
  /** The name of the picture or video that stands in for the camera; such a test is sent only when somebody says so twice. */
  readonly testMedia: string
  attendees: readonly Attendee[]
  /** The latest that the camera has said of each pupil, by their ids. */
  readonly found: Map<string, SeatedDetection>
  /** Who is not simply here, by their ids, as the school has them for this part of the day. */
  registered: Registered
  /** What the school has on record already: without a session of its own it would keep each of them twice. */
  readonly stored: Map<string, AttendanceStatus>
  mapping?: SeatMapping
  /** When the picture was taken that the results come from. */
  detectedAt: string
  personCount: number
  matched: number
  cropUpload: CropTally | null
  snapshot?: StoredSnapshot
  annotatedSnapshotUrl: string
}

/** By the pupils' ids. The school keeps nobody as present before the roll is taken. */
export type Registered = ReadonlyMap<string, 'late' | 'absent' | 'leave'>

export function beginRollCall(session: SmartAttendanceSession, pupils: readonly Pupil[], testMedia = ''): RollCall {
  return {
    session,
    testMedia,
    attendees: pupils.map((pupil) => unconfirmed(pupil)),
    found: new Map(),
    registered: new Map(),
    stored: new Map(),
    detectedAt: '',
    personCount: 0,
    matched: 0,
    cropUpload: null,
    annotatedSnapshotUrl: '',
  }
}

const unconfirmed = (pupil: Pupil): Attendee => ({
  pupil,
  status: 'unknown',
  confidence: null,
  manuallyCorrected: false,
  isFixed: false,
  portrait: '',
})

/** What the school knows a pupil by; empty for a row that names nobody. */
export const studentIdOf = ({ record }: Pupil) => firstText(record, 'id', 'studentId', 'student_id')

/** A session is pushed again whenever its window is used again: only another class or session begins anew. */
export const isSameRollCall = (one: SmartAttendanceSession, other: SmartAttendanceSession) =>
  one.classId === other.classId && one.sessionId === other.sessionId

/** The class list has changed: everybody keeps what is known of them. */
export function changePupils(call: RollCall, pupils: readonly Pupil[]): void {
  const known = new Map(call.attendees.map((attendee) => [studentIdOf(attendee.pupil), attendee]))
  known.delete('')
  call.attendees = pupils.map((pupil) => ({ ...(known.get(studentIdOf(pupil)) ?? unconfirmed(pupil)), pupil }))
  noteRegistered(call, call.registered)
}

/**
 * The school says who is late, absent or on leave: they begin as such, so that marking the rest absent leaves them alone.
 * What somebody or the camera has said of a pupil stays.
 */
export function noteRegistered(call: RollCall, registered: Registered): void {
  call.attendees = call.attendees.map((attendee) => {
    if (!isUntold(call, attendee)) return attendee
    const id = studentIdOf(attendee.pupil)
    // What was sent from here is out of date: a phone may have made a leave of an absence.
    call.stored.delete(id)
    return { ...attendee, status: registered.get(id) ?? 'unknown' }
  })
  call.registered = registered
}

/**
 * Who is late, absent or on leave in this part of the day. A roll call of the camera has no session of its own: it counts
 * for the part of the day in which it was taken.
 */
export function registeredNow(
  records: readonly Pick<AttendanceHistoryRecord, 'studentId' | 'status' | 'session' | 'time'>[],
  onLeave: readonly string[],
  now: number,
): Map<string, 'late' | 'absent' | 'leave'> {
  const isNow = ({ session, time }: (typeof records)[number]) =>
    session === 'full_day' || (session === 'manual' ? sessionAt(minutes(time.slice(0, 5)) ?? 0) : session) === sessionForTime(now)
  const registered = new Map<string, 'late' | 'absent' | 'leave'>()
  // Whoever was missing and has come since is late: the latest record holds.
  for (const record of [...records].sort((one, other) => one.time.localeCompare(other.time))) {
    const { studentId, status } = record
    if ((status === 'late' || status === 'absent') && isNow(record)) registered.set(studentId, status)
  }
  for (const id of onLeave) registered.set(id, 'leave')
  return registered
}

/** The roll call has not come to this pupil yet. */
export const isUntold = ({ registered }: RollCall, { pupil, status, manuallyCorrected }: Attendee) =>
  !manuallyCorrected && (status === 'unknown' || status === registered.get(studentIdOf(pupil)))

/** Somebody at the board says how these pupils are: whom they have chosen, or all at once. */
export function correct(
  call: RollCall,
  status: AttendanceStatus,
  isMeant: (attendee: Attendee) => boolean,
  { isForAll = false } = {},
): void {
  const said = { status, manuallyCorrected: true, isFixed: !isForAll }
  call.attendees = call.attendees.map((attendee) => (isMeant(attendee) ? { ...attendee, ...said } : attendee))
}

/** The day, and the part of it, for which a roll is taken. */
export interface RollTime {
  date: string
  part: AttendanceSession
}

export const rollTime = (now: number): RollTime => ({ date: chinaDate(now), part: sessionForTime(now) })

/** What has been said of the class, to go on with on a page that begins anew. Pictures are not kept. */
export interface RollCallMarks extends RollTime {
  attendees: readonly (Pick<Attendee, 'status' | 'confidence' | 'manuallyCorrected' | 'isFixed'> & { id: string })[]
  stored: readonly (readonly [id: string, status: AttendanceStatus])[]
}

/** Null when nothing has been said. A session of the school's own, and a test, end with their window. */
export function marksOf(call: RollCall, time: RollTime): RollCallMarks | null {
  const told = call.attendees.filter((attendee) => studentIdOf(attendee.pupil) && !isUntold(call, attendee))
  if (call.session.sessionId || call.testMedia || !told.length) return null
  const attendees = told.map(({ pupil, status, confidence, manuallyCorrected, isFixed }) => ({
    id: studentIdOf(pupil),
    status,
    confidence,
    manuallyCorrected,
    isFixed,
  }))
  return { ...time, attendees, stored: [...call.stored] }
}

/**
 * Gives them back to a roll call of the same day, where nobody has said anything else meanwhile. In another part of the day
 * the roll is taken anew: only what has not been sent is still there, and gives way to the camera.
 */
export function takeMarks(call: RollCall, marks: RollCallMarks, { date, part }: RollTime): void {
  if (marks.date !== date || call.session.sessionId || call.testMedia) return
  const isSamePart = marks.part === part
  const stored = new Map(marks.stored)
  if (isSamePart) for (const [id, status] of stored) call.stored.set(id, status)
  const known = new Map(
    marks.attendees
      .filter(({ id, status }) => isSamePart || stored.get(id) !== status)
      .map(({ id, ...said }) => [id, { ...said, isFixed: said.isFixed && isSamePart }]),
  )
  call.attendees = call.attendees.map((attendee) =>
    isUntold(call, attendee) ? { ...attendee, ...known.get(studentIdOf(attendee.pupil)) } : attendee,
  )
}

/** Takes over what a picture says. Whom it does not speak of stays as before, and so does whom a teacher has marked. */
export function applyDetection(call: RollCall, results: readonly SeatedDetection[]): void {
  const fresh = new Map(results.map((result) => [result.studentId, result]))
  fresh.delete('')
  for (const [id, result] of fresh) call.found.set(id, result)
  call.attendees = call.attendees.map((attendee) => {
    const result = fresh.get(studentIdOf(attendee.pupil))
    if (!result) return attendee
    const seen = { ...attendee, confidence: result.confidence ?? attendee.confidence, portrait: '' }
    if (attendee.isFixed) return seen
    // An empty seat says nothing new of somebody on leave, and whoever came late is there now.
    const isKnown =
      attendee.status === 'late' || (attendee.status === 'leave' && (result.status === 'absent' || result.status === 'unknown'))
    if (isKnown || !result.status || result.status === attendee.status) return seen
    return { ...seen, status: result.status, manuallyCorrected: false }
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
export function submissionOf(call: RollCall, { review }: { review: boolean }): SmartAttendanceResultSubmission {
  const { session, testMedia, snapshot, mapping, annotatedSnapshotUrl } = call
  const isTest = testMedia !== ''
  const snapshotUrl = snapshot?.url ?? ''
  return {
    ...referenceOf(session),
    finalize: !review,
    reviewRequired: review,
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
      manuallyCorrectedCount: call.attendees.filter(({ manuallyCorrected }) => manuallyCorrected).length,
      reviewRequired: review,
    },
  }
}

/** A session of the school's own wants to hear of everybody. */
function isOnRecord({ session, stored, registered }: RollCall, { pupil, status }: Attendee): boolean {
  const id = studentIdOf(pupil)
  return status === (stored.get(id) ?? (session.sessionId ? undefined : registered.get(id)))
}

/** Notes what the school has taken of a submission, pupil by pupil. */
export function noteStored(call: RollCall, { results }: Pick<SmartAttendanceResultSubmission, 'results'>, left: readonly string[]): void {
  for (const { studentId, status } of results) if (status !== 'unknown' && !left.includes(studentId)) call.stored.set(studentId, status)
}

function resultOf(call: RollCall, { pupil, status, confidence, manuallyCorrected }: Attendee): SmartAttendanceResult {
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
    metadata: { ...found?.metadata, ...seen, localSimulation: isTest, importedMediaName: call.testMedia, manuallyCorrected },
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
