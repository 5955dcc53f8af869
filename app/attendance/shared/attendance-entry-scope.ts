import { refuse } from '../../desktop/shared/outcome'
import type { AttendanceSession } from './attendance-plans'
import { sessionAt, timeMinutes } from './attendance-plans'
import { type LeavePeriod, leavePeriods } from './leave-details'

/** What an attendance record that a teacher enters is for. */
export const SCOPES = { morning: '上午', afternoon: '下午', evening: '晚上', full_day: '全天', period: '按节次' } as const
export type AttendanceScope = keyof typeof SCOPES

/** The fields in which the school's records say what they are for. */
export type AttendanceScopeFields = { session_type: AttendanceSession | 'full_day' } & Partial<{
  attendance_unit: 'day' | 'period'
  duration_minutes: number
  period_count: number | null
  period_label: string
  start_time: string
  end_time: string
}>

/** Tells a class's lessons apart. */
export const key = ({ startTime, endTime }: LeavePeriod) => `${startTime}-${endTime}`

export const periods = leavePeriods

/** The fields for a scope. Throws, in words for people, when the class has no such lesson. */
export function record(scope: AttendanceScope, available: readonly LeavePeriod[] = [], selected = ''): AttendanceScopeFields {
  if (scope === 'full_day') {
    return {
      session_type: scope,
      attendance_unit: 'day',
      duration_minutes: 1440,
      period_count: null,
      period_label: '全天',
      start_time: '00:00',
      end_time: '23:59',
    }
  }
  if (scope !== 'period') {
    if (!(scope in SCOPES)) refuse('请选择有效的考勤范围')
    return { session_type: scope }
  }
  const period = available.find((each) => key(each) === selected)
  if (!period) refuse('请选择课表中的节次；未同步课时请先在管理后台设置作息时间')
  const [start = 0, end = 0] = [timeMinutes(period.startTime), timeMinutes(period.endTime)]
  if (end <= start) refuse('该节课的起止时间无效，请刷新课表')
  return {
    session_type: sessionAt(start),
    attendance_unit: 'period',
    duration_minutes: end - start,
    period_count: 1,
    period_label: period.label,
    start_time: period.startTime,
    end_time: period.endTime,
  }
}
