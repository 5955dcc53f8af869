/** What the quick action `paperGrading` is told: on which question pupils' work is to be graded, or what to look at. */
export interface PaperGradingIntent {
  /** Where the question comes from: the daily practice, a quiz, a teacher's push. */
  source?: 'daily' | 'wireless' | 'push'
  /** The class that the asking page has seen. If another one is logged in, the request is refused. */
  classId?: string
  /** The pack of the daily practice that the question is from. */
  packId?: string
  title?: string
  subject?: string
  /** If it is missing, the question that is being graded stays. */
  question?: object
  /** At most four, as data URLs of PNG or JPEG. */
  questionImages?: string[]
  view?: 'capture' | 'archive'
  /** The pupil whose papers the archive shows. */
  studentId?: string
  /** A teacher who is elsewhere has asked for it. */
  reminder?: boolean
}
