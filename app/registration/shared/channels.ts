/** One of those whom a teacher registers with one press. */
export interface ListedPupil {
  id: string
  name: string
  /** As the school's records name them. */
  studentId: unknown
}

/** What is registered for each pupil of a list. */
export interface PupilList<Entry = object> {
  /** Names the press that it comes from, for `registration-progress`. */
  press: string
  entry: Entry
  pupils: readonly ListedPupil[]
}

/** What became of a list; `null` when its class has left meanwhile. */
export type Registered = {
  stored: number
  /** The ids of those whom the school does not have, or may not have. */
  left: string[]
  /** Pupils whose record the school may have all the same, since its answer got lost. */
  unconfirmed: string[]
} | null

/** Whom a press could not register, as the class's screen names them. */
export interface Unregistered {
  /** What was registered: `考勤`. */
  what: string
  stored: number
  reason: string
  /** Names. */
  refused: string[]
  unconfirmed: string[]
}

/** What was chosen on a form that a page had when it was left. */
export interface KeptForm {
  /** Ids of pupils. */
  chosen: string[]
  /** Ids of pupils whom the school may have registered already. */
  unconfirmed: string[]
  /** What else was chosen on the form. */
  choices: unknown
  isSending: boolean
}

declare module '../../desktop/shared/channels' {
  interface Requests {
    /** What was marked on this page for this class, and not sent yet; null when that is nothing, or too old. */
    'read-unsent-marks': (of: { page: string; classId: string }) => { marks: unknown }
  }
  interface Messages {
    'close-unregistered': () => void
    /** Keeps what was marked for `lasts` milliseconds. `marks` is null when everything has been sent. */
    'keep-unsent-marks': (kept: { page: string; classId: string; marks: unknown; lasts: number }) => void
  }
  interface Pushes {
    /** To the page that has handed a list over. */
    'registration-progress': (progress: { press: string; done: number }) => void
    unregistered: (lists: readonly Unregistered[]) => void
  }
}
