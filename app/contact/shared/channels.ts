import type { SchoolAnswer } from '../../connection/shared/school-answer'
import type { Outcome } from '../../desktop/shared/outcome'

export interface StudentMessage {
  content: string
  operatorCode: string
}

export interface StudentVoice {
  /** A WAV file. */
  bytes: Uint8Array
  durationMs: number
  operatorCode: string
}

declare module '../../desktop/shared/channels' {
  interface Requests {
    'get-contact-teacher-custom-phrases': () => Outcome<{ data: string[] }>
    /** Answers with the phrases as they are stored. */
    'save-contact-teacher-custom-phrases': (phrases: readonly string[]) => Outcome<{ data: string[] }>
    'submit-student-message': (message: StudentMessage) => SchoolAnswer | Outcome
    'submit-student-voice': (voice: StudentVoice) => SchoolAnswer | Outcome
  }
}
