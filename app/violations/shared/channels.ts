import type { SchoolAnswer } from '../../connection/shared/school-answer'

/** One pupil's violation, as the school's server takes it. The main process adds the school's id. */
export type StudentViolationRecord = {
  class_id: string
  student_id: unknown
  student_name: string
  violation_type: string
  severity: string
  title: string
  description: string
  /** `YYYY-MM-DD`. */
  violation_date: string
  punishment: string
  points_deducted: number
  operator_code: string
}

declare module '../../desktop/shared/channels' {
  interface Requests {
    'submit-violation': (record: StudentViolationRecord) => SchoolAnswer
  }
}
