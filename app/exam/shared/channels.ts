/** When an exam is written, or is to be; null when none is. */
export type HeldExam = { classId: string; startAt: number; endAt: number } | null

declare module '../../desktop/shared/channels' {
  interface Requests {
    /** By how many milliseconds the PC's clock was ever put forward, less how far it was put back. */
    'get-clock-moves': () => number
  }

  interface Messages {
    'exam-held': (exam: HeldExam) => void
  }

  interface Pushes {
    /** Tells what `get-clock-moves` answers from now on, since somebody has set the clock. */
    'clock-was-set': (moves: number) => void
  }
}
