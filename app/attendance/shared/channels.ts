import type { Outcome } from '../../desktop/shared/outcome'
import type { PupilList, Registered } from '../../registration/shared/channels'
import type { AttendanceScopeFields } from './attendance-entry-scope'
import type { AttendanceStatus } from './attendance-roster'

/** An attendance, as the school's server takes it for each pupil. The main process adds the school's id. */
export type AttendanceEntry = AttendanceScopeFields & {
  class_id: string
  status: AttendanceStatus
  operator_code: string
  remarks: null
  /** `YYYY-MM-DD` and `HH:MM:SS`, in China. */
  attendance_date: string
  attendance_time: string
}

export type AttendanceHistoryQuery = {
  classId: string
  /** `YYYY-MM-DD`. */
  date: string
  /** The status of the wanted records; empty for all. */
  status: string
  /** Counted from 1. */
  page: number
  /** Asks the school even for what is known. */
  force?: boolean
}

export type AttendanceHistoryPage = {
  classId: string
  date: string
  page: number
  pageSize: number
  /** The number of records of the whole day, not only of this page. */
  total: number
  records: AttendanceHistoryRecord[]
  fromCache: boolean
}

/** A record as the school keeps it. What it does not say is empty or 0. */
export type AttendanceHistoryRecord = {
  id: string
  studentId: string
  name: string
  date: string
  status: string
  session: string
  unit: string
  durationMinutes: number
  periodCount: number
  periodLabel: string
  /** The days of a leave that goes by dates. */
  durationLabel: string
  startTime: string
  endTime: string
  time: string
  operator: string
  createdAt: string
}

declare module '../../desktop/shared/channels' {
  interface Requests {
    'submit-attendance': (list: PupilList<AttendanceEntry>) => Registered
    'get-attendance-history': (query: AttendanceHistoryQuery) => Outcome<AttendanceHistoryPage>
  }

  interface Pushes {
    /** The class has handed in a sheet. The school may get it much later, and what is marked until then is newer. */
    'attendance-sheet-handed-in': () => void
  }
}
