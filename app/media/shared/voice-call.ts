import { type Fields, fields, firstPresent, isFields, list, text } from '../../desktop/shared/read'

/** What a pupil is found by: the seat, the number in the register, or whatever the school calls by that name. */
const numbersOf = (row: unknown): string[] => {
  const { seatNumber, seat_number, number } = fields(row)
  return [seatNumber, seat_number, number].map(text).filter(Boolean)
}

/** The number that a pupil is shown with; empty when there is none. */
export const shownNumber = (row: unknown): string => numbersOf(row)[0] ?? ''

/** The school's list of pupils, with the seats that this PC knows where the list names none. */
export function withSeatNumbers(rows: unknown, localRows: readonly unknown[]): Fields[] {
  const seats = new Map(
    localRows.map((row) => [
      text(firstPresent(row, 'id', 'student_id')),
      firstPresent(row, 'seat_number', 'seatNumber', 'seat_no', 'seatNo'),
    ]),
  )
  return list(rows)
    .filter(isFields)
    .map((row) => {
      const seat = text(row.seatNumber ?? seats.get(text(row.id)))
      return seat ? { ...row, seatNumber: seat } : row
    })
}

export const matchesStudentNumber = (row: unknown, input: string): boolean => numbersOf(row).includes(input.trim())

/** Who asks for the teacher, by a typed number and a chosen name. Nobody has to be named. */
export function resolveStudent(rows: readonly Fields[], typed: string, selectedId: string): { studentId?: string; error?: string } {
  const number = typed.trim()
  const selected = rows.find(({ id }) => selectedId !== '' && text(id) === selectedId)
  if (selected && (!number || matchesStudentNumber(selected, number))) return { studentId: selectedId }
  if (!number) return {}
  const [found, another] = rows.filter((row) => matchesStudentNumber(row, number))
  if (another) return { error: '该号码对应多人，请选择学生姓名' }
  return found ? { studentId: text(found.id) } : { error: '未找到该座位号或学号，请选择姓名或清空后直接呼叫' }
}

export function formatCallDuration(milliseconds: number): string {
  const seconds = Math.max(0, Math.floor(milliseconds / 1000)) || 0
  const parts = [Math.floor(seconds / 60) % 60, seconds % 60]
  if (seconds >= 3600) parts.unshift(Math.floor(seconds / 3600))
  return parts.map((part) => String(part).padStart(2, '0')).join(':')
}

/** How long people have talked. It stands still after the call and can be read until the next one. */
export function createCallDuration(now: () => number) {
  let began: number | undefined
  let ended: number | undefined
  return {
    start() {
      began ??= now()
    },
    stop() {
      if (began !== undefined) ended ??= now()
    },
    reset() {
      began = undefined
      ended = undefined
    },
    /** Nothing before anybody has talked. */
    value: () => (began === undefined ? undefined : formatCallDuration((ended ?? now()) - began)),
  }
}
