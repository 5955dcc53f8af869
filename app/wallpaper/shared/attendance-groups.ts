import { firstText, list, number } from '../../desktop/shared/read'

export type AttendanceGroup = {
  group: 'leave' | 'absence'
  title: string
  students: { name: string; duration: string }[]
  names: string[]
  content: string
}

const HOUR = 60
const DAY = 24 * HOUR

/** Who is on leave and who is absent; nothing when everybody is there. `pending`: the records are not up to date. */
export function attendanceGroups(leaves: unknown, absences: unknown, pending = false): AttendanceGroup[] {
  const groups = [group('leave', '请假', leaves, pending), group('absence', '缺勤', absences, pending)]
  return groups.some(({ names }) => names.length) ? groups : []
}

function group(kind: AttendanceGroup['group'], title: string, rows: unknown, pending: boolean): AttendanceGroup {
  const durations = new Map<string, Set<string>>()
  for (const row of list(rows)) {
    const name = firstText(row, 'name')
    if (name) durations.set(name, (durations.get(name) ?? new Set<string>()).add(attendanceDuration(row)))
  }
  const names = [...durations.keys()]
  return {
    group: kind,
    title,
    students: [...durations].map(([name, texts]) => ({ name, duration: [...texts].filter(Boolean).join(' / ') })),
    names,
    content: names.join('、') || (pending ? '待同步' : '暂无'),
  }
}

/** How long somebody is away, in the most telling words that the record has. */
export function attendanceDuration(row: unknown): string {
  const label = firstText(row, 'durationLabel')
  if (label) return label.slice(0, 40)

  const count = number(firstText(row, 'periodCount', 'period_count'))
  const periods = count > 0 ? `${count}节` : ''
  if (periods && /^periods?$/.test(firstText(row, 'attendanceUnit', 'attendance_unit'))) return periods

  const time = firstText(row, 'period', 'period_label', 'leave_period_label')
    .replace(/请假|缺勤/g, '')
    .trim()
  if (time && !['今日', '待核实', '待同步'].includes(time)) return time.slice(0, 40)

  const length = Math.round(number(firstText(row, 'durationMinutes', 'duration_minutes')))
  return length > 0 ? lengthText(length) : periods
}

function lengthText(length: number): string {
  if (length % DAY === 0) return `${length / DAY}天`
  if (length % HOUR === 0) return `${length / HOUR}小时`
  return length > HOUR ? `${Math.floor(length / HOUR)}小时${length % HOUR}分` : `${length}分钟`
}
