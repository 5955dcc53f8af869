import { type Fields, fields, first, firstText, firstTextIn, text } from '../../desktop/shared/read'
import { parseRemoteCommandContent } from '../../remote-control/shared/command-content'

/** One roll call by camera: for whom it is, and what its page does by itself. */
export interface SmartAttendanceSession {
  classId: string
  className: string
  schoolId: string
  schoolName: string
  /** The school's session; empty when somebody in the classroom opened the page. */
  sessionId: string
  /** As the school calls it: `manual`, `auto`, `single_photo`, `snapshot`. */
  mode: string
  /** Opened by hand. */
  manualMode: boolean
  /** The page takes the roll by itself, hands it to the teacher for review, and closes. */
  autoMode: boolean
  /** The roll is taken from a single picture instead of several. */
  singleFrameMode: boolean
  /** The page only sends a picture of the room, and closes. */
  snapshotOnly: boolean
  /** What comes out waits for a teacher's confirmation. */
  reviewRequired: boolean
  /** The camera to open first; empty when any will do. */
  deviceId: string
  teacherName: string
}

/** The class whose roll is taken when a command names none. */
export type OwnClass = Pick<SmartAttendanceSession, 'classId' | 'className' | 'schoolId' | 'schoolName'>

const AUTOMATIC = ['auto', 'auto_camera', 'camera_auto']
const SINGLE_FRAME = ['single', 'single_photo', 'photo_single']
const MANUAL = ['manual', 'desktop_manual']

/**
 * All that a teacher's command says, in one record: its arguments win over its metadata, and these over the message.
 * A class or a school that is named in two spellings counts as its innermost record says.
 */
export function parseSmartAttendancePayload(command: unknown): Fields {
  const metadata = fields(fields(command).metadata)
  const instructions = parseRemoteCommandContent(command)
  const named = (...names: string[]) => firstTextIn([instructions, metadata, command], ...names)
  return {
    ...fields(command),
    ...metadata,
    ...instructions,
    classId: named('classId', 'class_id'),
    schoolId: named('schoolId', 'school_id'),
  }
}

const modeOf = (said: Fields) => firstText(said, 'mode', 'attendanceMode', 'attendance_mode')

/** Whether a roll call runs by itself, with nobody at the board. */
export function runsByItself(said: Fields): boolean {
  return said.autoMode === true || [...AUTOMATIC, ...SINGLE_FRAME].includes(modeOf(said))
}

/** What a page is told to do. `hidden` windows always work by themselves. */
export function sessionOf(said: Fields, own: OwnClass, { hidden = false } = {}): SmartAttendanceSession {
  const mode = modeOf(said) || (hidden ? 'auto' : said.manualMode === true ? 'manual' : '')
  const manualMode = !hidden && (said.manualMode === true || MANUAL.includes(mode))
  const snapshotOnly = !manualMode && (said.snapshotOnly === true || mode === 'snapshot')
  const singleFrameMode = !manualMode && (said.singleFrameMode === true || SINGLE_FRAME.includes(mode))
  const autoMode = !snapshotOnly && (hidden || singleFrameMode)
  return {
    classId: text(said.classId) || own.classId,
    className: firstText(said, 'className', 'class_name') || own.className,
    schoolId: text(said.schoolId) || own.schoolId,
    schoolName: firstText(said, 'schoolName', 'school_name') || own.schoolName,
    sessionId: text(first(said, 'sessionId', 'session_id', 'sessionUuid', 'session_uuid')),
    mode,
    manualMode,
    autoMode,
    singleFrameMode,
    snapshotOnly,
    reviewRequired: autoMode,
    deviceId: firstText(said, 'deviceId', 'device_id'),
    teacherName: firstText(said, 'teacherName', 'teacher_name'),
  }
}
