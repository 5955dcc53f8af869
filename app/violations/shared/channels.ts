import type { PupilList, Registered } from '../../registration/shared/channels'

/** A violation, as the school's server takes it for each pupil. The main process adds the school's id. */
export type StudentViolation = {
  class_id: string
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
    'submit-violation': (list: PupilList<StudentViolation>) => Registered
  }
}
