import type { ClassroomMode } from '../../desktop/shared/classroom-modes'
import { fields, list, number, text } from '../../desktop/shared/read'
import { VERSION } from './classroom-evaluation'
import type { ReadingStyle } from './classroom-session'

/** The classes of the same teacher, or of the same school; of the same grade in both. */
export type ComparisonScope = 'teacher' | 'school'

export interface ComparisonOf {
  mode: ClassroomMode
  style: ReadingStyle
  scope: ComparisonScope
}

/** How the class stands among others, as the school has said. */
export interface ClassroomRankingData {
  grade: string
  participants: number
  /** Missing while the class has not read enough. */
  rank?: number
  /** Best first; equal scores share a rank. */
  rows: { classId: string; className: string; score: number; validSeconds: number; rank: number }[]
  message: string
  reportedAt: number
}

const MOST_ROWS = 50

/** The school's answer; undefined for one by other rules. */
export function readRanking(given: unknown): ClassroomRankingData | undefined {
  const { version, grade, participants, rank, rows, message, reportedAt } = fields(given)
  if (version !== VERSION || !Number.isFinite(number(reportedAt))) return undefined
  const scored = list(rows)
    .map((row) => {
      const { classId, className, score, validSeconds } = fields(row)
      return { classId: text(classId), className: text(className) || '班级', score: number(score), validSeconds: number(validSeconds) || 0 }
    })
    .filter(({ score, validSeconds }) => score >= 0 && score <= 100 && validSeconds >= 60)
    .sort((one, other) => other.score - one.score)
  return {
    grade: text(grade),
    participants: Math.max(0, number(participants) || 0),
    ...(number(rank) > 0 && { rank: number(rank) }),
    rows: scored.slice(0, MOST_ROWS).map((row) => ({ ...row, rank: 1 + scored.filter(({ score }) => score > row.score).length })),
    message: text(message),
    reportedAt: number(reportedAt),
  }
}

const REPORT_EVERY_MS = 165_000
const SPREAD_MS = 30_000

/** When a session reports itself: every three minutes, and no two classrooms of a school at the same moment. */
export function createRankingSchedule({ now, random }: { now: () => number; random: () => number }) {
  let next: number | undefined
  let hasReported = false
  const later = (ms: number) => now() + ms + Math.floor(random() * SPREAD_MS)
  return {
    reset(): void {
      next = undefined
      hasReported = false
    },
    /** Whether to report now. `force`: something has changed that the others should see. */
    take(force = false): boolean {
      next ??= later(0)
      if (now() < next && !(force && hasReported)) return false
      hasReported = true
      next = later(REPORT_EVERY_MS)
      return true
    },
  }
}
