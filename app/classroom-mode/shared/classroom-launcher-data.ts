import type { ClassroomMode } from '../../desktop/shared/classroom-modes'
import type { ClassroomDailyRow } from './classroom-daily-history'
import type { ReadingStyle } from './classroom-session'
import { roundTo } from './quantile'

/** The class's days of one kind, newest first, and what they come to. */
export function historyView(rows: readonly ClassroomDailyRow[], { mode, style }: { mode: ClassroomMode; style: ReadingStyle }) {
  const days = rows.filter((row) => row.mode === mode && row.style === style)
  const scored = days.flatMap(({ score, scoredSeconds, validSeconds }) =>
    score === null ? [] : { score, weight: scoredSeconds || validSeconds },
  )
  const weight = scored.reduce((sum, day) => sum + day.weight, 0)
  return {
    rows: days,
    average: weight ? roundTo(scored.reduce((sum, day) => sum + day.score * day.weight, 0) / weight, 1) : null,
    best: scored.length ? Math.max(...scored.map(({ score }) => score)) : null,
  }
}
