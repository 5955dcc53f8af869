/** What the quick action `paperGrading` is told: on which question pupils' work is to be graded, or what to look at. */
export interface PaperGradingIntent {
  /** Where the question comes from: the daily practice, a quiz, a teacher's push. */
  source?: 'daily' | 'wireless' | 'push'
  /** The class that its page has seen. Another one is refused. */
  classId?: string
  /** Of the daily practice. */
  packId?: string
  title?: string
  subject?: string
  /** Without it, what is being graded stays. */
  question?: object
  /** At most four, as data URLs of PNG or JPEG. */
  questionImages?: string[]
  view?: 'capture' | 'archive'
  /** Whose papers the archive shows. */
  studentId?: string
  /** A teacher has asked for it from afar. */
  reminder?: boolean
}
