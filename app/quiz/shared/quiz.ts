// A quiz as it is kept on this PC and as pages see it. Times are milliseconds.

export type AnswerMode = 'single' | 'multiple' | 'boolean' | 'number'

/** Where a question came from. `number`: only its number is known here, and the class sees it elsewhere. */
export type QuestionSource = 'number' | 'image' | 'camera' | 'bank'

/** Which of a device's answers counts. */
export type AnswerPolicy = 'first' | 'last'

export type EndReason = 'teacher' | 'timeout' | 'receiver-stop' | 'class-change' | 'restart'

/** Somebody who is expected to answer, as it was when the question began. */
export interface QuizParticipant {
  /** The device's id; with `#1`, `#2`… for each share of a group that has one device together. */
  id: string
  deviceId: string
  /** The device's number or name. */
  name: string
  person: string
  studentId: string
  bindingType: BindingType
  groupName: string
  responseMode: ResponseMode
  /** From 1, for a group's share. */
  groupIndex?: number
}

export interface QuizAnswer {
  deviceId: string
  name: string
  person: string
  studentId: string
  groupIndex?: number
  /** In the one form that `normalize` gives it: `A`, `AC`, `T`, `-0.5`. */
  answer: string
  eventId: string
  receivedAt: number
}

/** A question that the class was asked. */
export interface QuizQuestion {
  id: string
  activityId: string
  number: string
  mode: AnswerMode
  /** The options: one letter or digit each; `T` and `F`, or all digits, for the modes that have no choice. */
  keys: string[]
  /** `active` while answers count. */
  status: 'active' | 'ended'
  source: QuestionSource
  /** The picture or the bank's question that it shows; empty without one. */
  sourceId: string
  restartedFrom?: string
  policy: AnswerPolicy
  startedAt: number
  deadline: number | null
  participants: QuizParticipant[]
  /** By the participants' ids. */
  answers: Record<string, QuizAnswer>
  /** Empty until somebody sets it. */
  correctAnswer: string
  endedAt?: number
  endReason?: EndReason
}

/** One lesson's questions, in the order in which they were asked. */
export interface QuizActivity {
  id: string
  title: string
  createdAt: number
  questions: QuizQuestion[]
}

export interface QuizStatistics {
  total: number
  expected: number
  unanswered: number
  /** How often each option was chosen; for numbers, each that was given. */
  options: Record<string, number>
  /** Null until the correct answer is set. */
  correct: number | null
}

export type BindingType = 'seat' | 'student' | 'group'
export type ResponseMode = 'individual' | 'group'

/** The class whose devices take part. */
export interface QuizClassScope {
  /** Names the class to its devices; people read it as `TVR-…`, the classroom's code. */
  key: string
  classId: string
  schoolId: string
  className: string
}

/** What a teacher starts a question with. */
export interface QuestionWish {
  number: string
  mode: AnswerMode
  keys: string[]
  source: QuestionSource
  sourceId: string
  policy: AnswerPolicy
  /** Seconds; 0 for no limit. */
  duration: number
}
