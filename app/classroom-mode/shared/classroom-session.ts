import type { ClassroomMode } from '../../desktop/shared/classroom-modes'
import type { EvaluationSnapshot } from './classroom-evaluation'
import type { CourseWindow, TimelineSample } from './classroom-timeline'

// The page hears the room and shows it. What has come of it is kept by the main process, so that neither a page that
// crashes nor a client that ends takes it along.

/** A silent session measures behind whatever the screen shows. */
export type RunMode = 'window' | 'silent'

/** All read the same text together, or each their own. */
export type ReadingStyle = 'choral' | 'free'

/** A session, as far as it has come. */
export interface ClassroomSession {
  mode: ClassroomMode
  style: ReadingStyle
  /** When the session began. It also serves as the session's id. */
  startedAt: number
  window: CourseWindow
  /** The key of the microphone that heard the session; empty until one has. */
  deviceKey: string
  /** Null until something was heard. */
  evaluation: EvaluationSnapshot | null
  samples: readonly TimelineSample[]
  measurementCount: number
  /** The sum of the levels of all measurements, in dBFS. */
  measurementSum: number
}

/** What the page wants to go on with. */
export interface SessionWish {
  mode: ClassroomMode
  style: ReadingStyle
  /** The microphone that is open. Another one than before makes another session. */
  deviceKey: string
  /** Begin anew, whatever is kept. */
  anew?: boolean
}

/** What the page tells the main process every second. */
export interface ClassroomProgress extends Pick<ClassroomSession, 'startedAt' | 'deviceKey' | 'measurementCount' | 'measurementSum'> {
  /** Null while no microphone is open. */
  evaluation: EvaluationSnapshot | null
  /** Samples since the last report. */
  samples: readonly TimelineSample[]
  state: 'sampling' | 'starting' | 'paused' | 'error'
  /** How it came to this state, for teachers who look on from afar. */
  reason: string
  dbfs: number | null
}

/** The session that runs, or waits for its time. */
export interface ClassroomModeSnapshot {
  supported: true
  classId: string
  running: boolean
  pendingStart: boolean
  silentSupported: true
  runMode: RunMode
  mode: ClassroomMode | null
  /** Null for a session that somebody opened by hand. */
  startAt: number | null
  endAt: number | null
}
