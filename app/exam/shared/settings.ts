import { fields, number, text } from '../../desktop/shared/read'
import { setting } from '../../desktop/shared/setting'
import type { HeldExam } from './channels'

export const clockMoves = setting('exam.clockMoves', (stored) => number(stored) || 0)

export const heldExam = setting('exam.held', readHeldExam)

export function readHeldExam(given: unknown): HeldExam {
  const { classId, startAt, endAt } = fields(given)
  const times = { startAt: number(startAt), endAt: number(endAt) }
  return times.startAt < times.endAt ? { classId: text(classId), ...times } : null
}
