import { chinaDate, validDate } from '../../desktop/shared/china-time'

/** When the school's weeks are counted from, as the settings centre keeps it. */
export interface TermStart {
  /** `YYYY-MM-DD`; empty where nobody has set it. */
  academicWeekStartDate: string
  /** The weekday on which weeks begin, 0 for Sunday. */
  academicWeekStartsOn: 0 | 1
}

const WEEK_MS = 7 * 86_400_000
const LONGEST_TERM_WEEKS = 23

/** The term's week; no number before the first one. Without a chosen start, terms begin with September and March. */
export function academicWeek(at: number, term?: Partial<TermStart>): { startDate: string; weekStartsOn: 0 | 1; number?: number } {
  const date = chinaDate(at)
  const [year, month] = date.split('-').map(Number) as [number, number]
  const automatic = month >= 9 ? `${year}-09-01` : month >= 3 ? `${year}-03-01` : `${year - 1}-09-01`
  const startDate = validDate(term?.academicWeekStartDate) ? term.academicWeekStartDate : automatic

  const weekStartsOn = term?.academicWeekStartsOn === 1 ? 1 : 0
  const [today, start] = [Date.parse(date), Date.parse(startDate)]
  if (today < start) return { startDate, weekStartsOn }
  const firstDay = start - ((new Date(start).getUTCDay() - weekStartsOn + 7) % 7) * (WEEK_MS / 7)
  return { startDate, weekStartsOn, number: Math.floor((today - firstDay) / WEEK_MS) + 1 }
}

/** Whether the chosen start is that of an earlier term, whose weeks say nothing of 单周 and 双周 now. */
export const isTermOver = (at: number, term?: Partial<TermStart>): boolean =>
  validDate(term?.academicWeekStartDate) && (academicWeek(at, term).number ?? 0) > LONGEST_TERM_WEEKS

/**
 * Whether 单周 or 双周 runs. Undefined where nobody has set the start of this term: a guess would name the wrong lesson for
 * months.
 */
export function turnOfWeek(at: number, term?: Partial<TermStart>): 'odd' | 'even' | undefined {
  const week = validDate(term?.academicWeekStartDate) && !isTermOver(at, term) ? academicWeek(at, term).number : undefined
  return week === undefined ? undefined : week % 2 ? 'odd' : 'even'
}
