import { type CallPupil, calledIn, pupilIdIn, pupilName } from '../../class-data/shared/pupils'
import { chinaDate } from '../../desktop/shared/china-time'
import { type Fields, fields, first, firstText, isFields, list, number, text } from '../../desktop/shared/read'

/** Somebody who is not here today; `duration` is empty when nobody said for how long. */
export type AwayPupil = { name: string; duration: string }

/** Who is on leave or absent on the day of `at`, each once, by the school's attendance of a day. */
export function awayPupils(attendance: unknown, at: number, called: CallPupil): AwayPupil[] {
  const { date, leaves, absences } = fields(attendance)
  if (text(date) && text(date) !== chinaDate(at)) return []
  const away = new Map<string, AwayPupil>()
  for (const record of [...list(leaves), ...list(absences)].filter(isFields)) {
    const key = keyOf(record)
    const name = calledIn(record, called) || '未命名'
    if (key && !away.has(key)) away.set(key, { name, duration: awayDuration(record) })
  }
  return [...away.values()]
}

const keyOf = (record: Fields) => [pupilIdIn(record), text(record.id), pupilName(record)].find((key) => key && key !== '0')

const UNITS: Record<string, string> = {
  ...{ day: '天', days: '天', full_day: '天', hour: '小时', hours: '小时' },
  ...{ period: '节', periods: '节', session: '节', sessions: '节', minute: '分钟', minutes: '分钟' },
}
const SESSIONS: Record<string, string> = { full_day: '1天', morning: '半天', afternoon: '半天', evening: '半天' }

/** For how long somebody is away, in the most telling words that the record has. */
export function awayDuration(record: unknown): string {
  const label = firstText(record, 'period_label', 'periodLabel')
  if (label) return label
  const periods = positive(record, 'period_count', 'periodCount')
  if (periods) return `${periods}节`
  const minutes = positive(record, 'duration_minutes', 'durationMinutes')
  if (minutes) return minutes % 1440 === 0 ? `${minutes / 1440}天` : minutes % 60 === 0 ? `${minutes / 60}小时` : `${minutes}分钟`
  const unit = firstText(record, 'attendance_unit', 'attendanceUnit', 'unit')
  const count = positive(record, 'duration', 'duration_value', 'durationValue', 'count') ?? 1
  if (unit) return `${count}${UNITS[unit.toLowerCase()] ?? unit}`
  return SESSIONS[firstText(record, 'session_type', 'sessionType').toLowerCase()] ?? ''
}

function positive(record: unknown, ...names: string[]): number | undefined {
  const value = number(first(record, ...names))
  return value > 0 && Number.isFinite(value) ? value : undefined
}
