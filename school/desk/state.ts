import type { ScanStatus } from '../login'

/** All that the teacher's desk shows. */
export interface DeskState {
  school: string
  teacher: { name: string; avatar: string }
  classes: DeskClass[]
  /** A login code that waits on a classroom's screen. */
  scan: ScanStatus | null
  exits: { id: string; kind: string; code: string }[]
  /** The newest first. */
  sent: SentMessage[]
}

export interface DeskClass {
  id: number
  name: string
  passPhrase: string
  online: { clientVersion: string; since: number } | null
  lessons: string[]
  courses: { day: number; period: string; subject: string }[]
  duty: { day: number; area: string; name: string }[]
  seats: { name: string; number: string; row: number; col: number }[]
}

export interface SentMessage {
  id: string
  at: number
  classId: string
  kind: string
  title: string
  content: string
  asksAnswer: boolean
  /** What the classroom's PC did with it last. */
  outcome: { at: number; status: string; errorMessage?: string } | null
  answers: { at: number; text: string }[]
}

/** What the desk can do, each with what it sends along. */
export interface DeskActions {
  send: { classId: number; messages: Record<string, unknown>[] }
  scan: { status: ScanStatus }
  exit: { id: string; decision: 'approved' | 'rejected' }
  timetable: { classId: number; day: number; period: string; subject: string }
  seats: { classId: number; first: string; second: string }
  duty: { classId: number; day: number; area: string; name: string }
}
