import type { GradingMode, PaperGradingStudent, PaperRecord, PaperStatus } from './papers'

/** How papers find their pupils: by the code on them, in the order of the seats, or not at all. */
export type CollectionMethod = 'qr' | 'seat' | 'paper'

export type SessionStatus = 'capturing' | 'paused' | 'closing' | 'finished'

/** What became of a collection's papers. */
export interface CollectionOutcome {
  saved: number
  discarded: number
}

/** One pupil's paper of a collection; by number, one paper. */
export interface CollectionEntry {
  id: string
  student: PaperGradingStudent | null
  paperNumber?: number
  status: PaperStatus
  score: number | null
  maxScore: number
  /** Null while nobody can say. */
  isCorrect: boolean | null
  archived: boolean
  error: string
  deliveryStatus: PaperRecord['deliveryStatus'] | ''
  deliveryError: string
}

export interface PaperCollectionSummary {
  /** Papers that are expected. */
  total: number
  submitted: number
  unsubmitted: number
  /** All photos, those taken anew included. */
  shots: number
  completed: number
  needsReview: number
  determinate: number
  correct: number
  incorrect: number
  /** Of all papers that can be judged, those without a fault, in percent; null without any. */
  accuracy: number | null
  /** Empty by number. */
  students: CollectionEntry[]
  /** Only by number, in their order. */
  papers?: CollectionEntry[]
}

/** Where the class's collection stands. */
export interface PaperCollectionProgress {
  classId: string
  session: {
    id: string
    taskId: string
    title: string
    mode: GradingMode
    model: string
    deferGrading: boolean
    status: SessionStatus
    save?: boolean
    outcome?: CollectionOutcome
    error?: string
  } | null
  stats: PaperCollectionSummary | null
  queued: number
  grading: number
  /** The paper of which there was news last. */
  latestResult: PaperRecord | null
  /** Absent without a session, as is `upload`. */
  collection?: { method: CollectionMethod; nextStudent: PaperGradingStudent | null; canRetake: boolean; autoSave: boolean }
  upload?: { pending: number; uploaded: number; failed: number }
}
