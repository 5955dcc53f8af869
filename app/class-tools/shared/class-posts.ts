import { type CallPupil, calledIn, dutyArea } from '../../class-data/shared/pupils'
import { type Fields, fields, firstNonZero, firstPresent, isFields, list, number } from '../../desktop/shared/read'

/** One pupil's duty on one weekday; 0 stands for none of the week. */
export type WeeklyDutyRow = { id: number; weekday: number; student: string; area: string }

/** A post in the class and who holds it. */
export type CadreRecord = { role: string; student: string; scope: string }

/** Stands for the area of a duty that has none. */
export const NO_AREA = '未设置区域'

/** Where nobody knows the class list. */
const byName: CallPupil = ({ name }) => name

/** The duty of the week from the school's answer, by weekday and then as the school ordered it. */
export function weeklyDutyRows(envelope: unknown, called = byName): WeeklyDutyRow[] {
  return list(firstPresent(envelope, 'data', 'schedules'))
    .filter(isFields)
    .map((row) => ({
      id: number(row.id) || 0,
      weekday: getDutyDay(row),
      student: calledIn(row, called) || '未指定学生',
      area: dutyArea(row) || NO_AREA,
    }))
    .sort((one, other) => one.weekday - other.weekday || one.id - other.id)
}

export function cadreRecords(envelope: unknown, called = byName): CadreRecord[] {
  const { data } = fields(envelope)
  return list(fields(data).cadres ?? data)
    .filter(isFields)
    .map((row) => ({
      role: firstNonZero(row, 'role_name', 'roleName') || '班干部',
      student: calledIn(row, called) || '未命名',
      scope: firstNonZero(row, 'duty_scope', 'description') || '已设置岗位，等待更多说明。',
    }))
}

function getDutyDay(row: Fields): number {
  const day = Number(firstNonZero(row, 'day_of_week', 'dayOfWeek', 'weekday'))
  return Number.isInteger(day) && day >= 1 && day <= 7 ? day : 0
}
