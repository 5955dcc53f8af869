import type { ConfirmationTask, PendingCommit } from '../../confirmations/shared/confirmation'
import type { Outcome } from '../../desktop/shared/outcome'
import type { DutyStudent, HygieneConfirmationConfig, HygieneSession, Participation } from './hygiene-confirmation-model'

/** What the school is sent of one session. */
export interface HygieneConfirmationCommit extends Participation {
  id: string
  classId: string
  dutyDate: string
  sessionType: HygieneSession
  source: 'manual_confirm'
  confirmed: true
  startedAt: number
  completedAt: number
  studentIds: string[]
}

export interface HygieneConfirmationTask extends ConfirmationTask<HygieneSession>, Participation {
  session: HygieneSession
  students: DutyStudent[]
  /** When the class first saw it; 0 before that. */
  startAt: number
}

/** A session that was cleaned, as this PC remembers it. */
export interface HygieneCompletedRecord {
  id: string
  date: string
  session: HygieneSession
  startedAt: number
  completedAt: number
  students: (DutyStudent & { participation: 'done' | 'not_done'; note: string })[]
}

/** What the popup shows. `cleaning` is how long it has been up, in milliseconds. */
export type HygieneSnapshot = Omit<HygieneConfirmationTask, 'classId' | 'startAt'> & { cleaning: number }

export type HygieneConfirmationResult = { success: true; message: string; preview: boolean; queued: boolean; cleaning: number }

export interface HygieneMore {
  /** By `2025-03-10:morning`. */
  completed: Record<string, HygieneCompletedRecord>
  lastConfirmed: HygieneCompletedRecord | null
  lastIncomplete: { date: string; endedAt: number } | null
  lastError: { date: string; session: HygieneSession; message: string } | null
}

/** What 设置中心 shows of the class's cleaning. */
export interface HygieneOverview extends Omit<HygieneMore, 'completed'>, HygieneConfirmationConfig {
  pending: readonly PendingCommit<HygieneConfirmationCommit>[]
  active: { date: string; session: HygieneSession } | null
  /** The sessions of today that the class has confirmed. */
  confirmed: HygieneSession[]
}

/** One session of a day, with who cleaned. */
export interface DutyParticipationRecord {
  /** Without one the record cannot be changed. */
  id: string
  date: string
  sessionType: HygieneSession
  students: { id: string; name: string; participation: 'done' | 'not_done' | 'unrecorded'; note: string }[]
  /** The school's version of the record. The school refuses changes that were made to an older one. */
  participationVersion?: unknown
  /** The school does not have it yet. */
  pending: boolean
  /** This PC has it, not the school. */
  local: boolean
}

export interface DutyParticipationUpdate extends Participation {
  id: string
  local: boolean
  version?: unknown
}

/** What the popup's page can do. */
export interface HygieneConfirmationBridge {
  context(): Promise<Outcome<HygieneSnapshot>>
  ready(): Promise<Outcome<HygieneSnapshot>>
  'save-participation'(participation: Participation): Promise<Outcome>
  submit(outcome: Participation & { confirmed: true }): Promise<Outcome<HygieneConfirmationResult>>
  dismiss(): Promise<Outcome>
}

/** What the page of the records can do. */
export interface HygieneRecordsBridge {
  read(): Promise<Outcome<{ records: DutyParticipationRecord[]; remoteError: string }>>
  save(update: DutyParticipationUpdate): Promise<Outcome>
}

declare module '../../desktop/shared/channels' {
  interface Requests {
    'hygiene-confirmation-settings-get': () => Outcome<HygieneOverview>
    /** Only what was edited. */
    'hygiene-confirmation-settings-save': (edited: Partial<HygieneConfirmationConfig>) => Outcome<HygieneOverview>
    /** A popup to look at, of which nothing is kept. */
    'hygiene-confirmation-open': (asked: { session: HygieneSession }) => Outcome
    'hygiene-confirmation-sync': () => Outcome<HygieneOverview>
    'hygiene-confirmation-discard': (commit: { id: string }) => Outcome<HygieneOverview>
    'hygiene-confirmation-context': () => Outcome<HygieneSnapshot>
    'hygiene-confirmation-ready': () => Outcome<HygieneSnapshot>
    'hygiene-confirmation-save-participation': (participation: Participation) => Outcome
    'hygiene-confirmation-submit': (outcome: Participation & { confirmed: true }) => Outcome<HygieneConfirmationResult>
    'hygiene-confirmation-dismiss': () => Outcome
    'hygiene-records-open': () => Outcome
    'hygiene-records-read': () => Outcome<{ records: DutyParticipationRecord[]; remoteError: string }>
    'hygiene-records-save': (update: DutyParticipationUpdate) => Outcome
  }
}
