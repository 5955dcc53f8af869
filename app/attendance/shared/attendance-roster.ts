import { inNumberOrder, pupilName } from '../../class-data/shared/pupils'
import { readSeats } from '../../class-data/shared/seat-plan'
import { between, type Fields, fields, firstPresent, text } from '../../desktop/shared/read'

/** How somebody can be registered. */
export const STATUSES = ['present', 'late', 'absent', 'leave'] as const
export type AttendanceStatus = (typeof STATUSES)[number]
export const STATUS_NAMES: Readonly<Record<AttendanceStatus, string>> = { present: '出勤', late: '迟到', absent: '缺勤', leave: '请假' }

/** By the pupils' ids. Whoever has none is present. */
export type AttendanceStatuses = Readonly<Record<string, AttendanceStatus>>

/** One of those whose attendance is taken. */
export interface AttendanceRosterStudent {
  /** The school's number of the pupil; nobody else can be registered. */
  id: string
  name: string
  /** The number of the seat; empty without a seat. */
  number: string
  /** Counted from 1; 0 without a seat. */
  row: number
  col: number
}

export type AttendanceSummary = Record<AttendanceStatus | 'total', number>

const ENVELOPES = ['data', 'items', 'students', 'records', 'list', 'periods']

/** The rows of a reply, wherever the server has wrapped them: up to four records deep. */
export function rows(value: unknown, deepest = 4): readonly unknown[] {
  if (Array.isArray(value)) return value
  if (deepest === 0) return []
  for (const name of ENVELOPES) {
    const found = rows(fields(value)[name], deepest - 1)
    if (found.length) return found
  }
  return []
}

/** The class list in the order of the seat numbers, with the places that `seats` gives, or else its own rows. */
export function students(raw: unknown, seats: unknown = []): AttendanceRosterStudent[] {
  // If a pupil has two seats, the first one counts.
  const places = new Map([...readSeats({ seats: rows(seats) })].reverse().map((seat) => [seat.studentId, seat]))
  const roster = new Map<string, AttendanceRosterStudent>()
  for (const row of rows(raw)) {
    const id = text(firstPresent(row, 'id', 'student_id'))
    if (!/^[1-9]\d*$/.test(id) || roster.has(id)) continue
    const seat = places.get(id) ?? readSeats({ seats: [row] })[0]
    const number = plainNumber(text(firstPresent(row, 'seat_number') ?? seat?.number))
    const name = pupilName(row) || '学生'
    roster.set(id, { id, name, number, row: seat?.row || 0, col: seat?.col || 0 })
  }
  return inNumberOrder([...roster.values()])
}

/** 007 is 7, and 0 is no number. A3 stays as it is. */
const plainNumber = (number: string) => (/^\d+$/.test(number) ? number.replace(/^0+/, '') : number)

/** What the school's records say of everybody. Away for the whole day counts more than any other record. */
export function initialStatuses(roster: readonly AttendanceRosterStudent[], records: unknown): AttendanceStatuses {
  const known = new Map<string, Fields[]>()
  for (const record of rows(records)) {
    const id = text(firstPresent(record, 'student_id', 'studentId'))
    if (!known.has(id)) known.set(id, [])
    known.get(id)?.push(fields(record))
  }
  const statusOf = (id: string): AttendanceStatus => {
    const own = known.get(id) ?? []
    const { status } = own.find((record) => record.session_type === 'full_day' && record.status !== 'present') ?? own[0] ?? {}
    if (status === 'sick_leave') return 'leave'
    return STATUSES.find((each) => each === status) ?? 'present'
  }
  return Object.fromEntries(roster.map(({ id }) => [id, statusOf(id)]))
}

export function summary(roster: readonly { id: string }[], statuses: AttendanceStatuses): AttendanceSummary {
  const counts = { total: roster.length, present: 0, late: 0, absent: 0, leave: 0 }
  for (const { id } of roster) counts[statuses[id] ?? 'present'] += 1
  return counts
}

/** Who is in the room: late ones have come too. */
export const attendedCount = ({ present = 0, late = 0 }: { present?: number; late?: number }) => present + late

/** How many cards stand side by side where `count` of them fill a room, each about twice as wide as high. */
export function cardColumns(count: number, { width, height }: { width: number; height: number }): number {
  const columns = Math.round(Math.sqrt((count * width) / (2 * Math.max(1, height))))
  return between(columns, 1, Math.max(1, count))
}
