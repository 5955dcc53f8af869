import type { BankOption, ClassLibrary } from './question-library'

/** Answered online and scored, or only looked at together. */
export type PracticeMode = 'quiz' | 'practice'
/** The school's public bank, or one of the class's own libraries. */
export type PracticeSource = 'public' | ClassLibrary

/** How many questions there are for something to choose: to be answered online, and in all. */
export type CatalogItem = { value: string; count?: number; total?: number; grade?: string; subject?: string }

export interface DailyCatalog {
  suggestedGrade: string
  grades: CatalogItem[]
  subjects: CatalogItem[]
  availability: CatalogItem[]
  knowledgePoints: CatalogItem[]
  difficulties: CatalogItem[]
}

export interface DailyPackFilter {
  mode: PracticeMode
  grade: string
  subject: string
  /** Null for all. */
  knowledgePoint: string | null
  /** Null for mixed ones. */
  difficulty: string | null
  questionCount: number
}

/** The questions of a practice, whichever source they are from. */
export interface DailyPack {
  id: string
  mode: PracticeMode
  subject: string
  grade: string
  knowledgePoint: string
  questionCount: number
  /** `2026-09-01`. */
  date: string
  questions: DailyPackQuestion[]
  /** From a teacher's library: checked on this PC, and kept by the school only if the class wants that. */
  isTeachers: boolean
}

export interface DailyPackQuestion {
  id: string
  questionType: string
  difficulty: string
  questionText: string
  /** Of a teacher's question: its pictures are in it, as data URLs. */
  questionHtml: string
  options: BankOption[]
  /** Where pictures lie that stand beside the text. Pages ask for them by `get-practice-picture`. */
  pictures: string[]
  /** The same for each option, by its key. */
  optionPictures: Record<string, string>
}

/** What a pupil has answered: a text, a key, or for several choices all their keys in order. */
export type PracticeAnswer = string | string[]

export interface DailyAttemptResult {
  correctCount: number
  scorableCount: number
  pointsAwarded: number
  /** The school gives the result of this pupil's first attempt again. */
  reused: boolean
  details: DailyReviewDetail[]
}

export interface DailyReviewDetail {
  questionId: string
  /** False for a question that was only shown. */
  scorable: boolean
  correct: boolean | null
  /** Several keys are joined by 、. */
  correctAnswer: string
  solution: string
}
