import { dutyArea, pupilName } from '../../class-data/shared/pupils'
import type { DueSession } from '../../confirmations/shared/confirmation'
import { type DailyPlan, normalizePlan, startedSessions } from '../../confirmations/shared/daily-plan'
import { clockOf } from '../../desktop/shared/china-time'
import { refuse } from '../../desktop/shared/outcome'
import { fields, firstPresent, isFields, list, text } from '../../desktop/shared/read'

/** When the classroom is cleaned, in the order of the day. */
export const SESSIONS = ['morning', 'noon', 'evening'] as const
export type HygieneSession = (typeof SESSIONS)[number]

export const LABELS: Readonly<Record<HygieneSession, string>> = { morning: '早间', noon: '午间', evening: '晚间' }
export const DEFAULTS: Readonly<Record<HygieneSession, string>> = { morning: '07:20', noon: '12:30', evening: '16:30' }

export interface HygieneConfirmationConfig {
  plans: Record<HygieneSession, DailyPlan>
}

/** One of those who clean. */
export interface DutyStudent {
  id: string
  name: string
  /** What they clean, each once. */
  areas: string[]
}

/** Whatever is stored or was edited, as whole plans. Throws, in words for people, when they cannot be followed. */
export function normalizeConfig(raw: unknown): HygieneConfirmationConfig {
  const given = fields(raw)
  // Earlier versions knew one plan, for the evening.
  const plans = isFields(given.plans) ? given.plans : { evening: given }
  const plan = (session: HygieneSession) =>
    normalizePlan(plans[session], DEFAULTS[session], {
      time: `${LABELS[session]}卫生提醒时间无效`,
      days: `${LABELS[session]}至少选择一个执行星期`,
    })
  return { plans: { morning: plan('morning'), noon: plan('noon'), evening: plan('evening') } }
}

/** A session is due until its day is over. The earliest comes first. */
export const due = ({ plans }: HygieneConfirmationConfig, at: number): DueSession<HygieneSession>[] =>
  startedSessions(plans, at).sort((one, other) => one.startAt - other.startAt)

/** Who cleans, by the school's rows of one pupil and one area each. */
export function students(items: unknown): DutyStudent[] {
  const found = new Map<string, DutyStudent>()
  for (const row of list(items)) {
    const id = text(firstPresent(row, 'student_id', 'studentId', 'id'))
    const name = pupilName(row)
    if (!/^[1-9]\d*$/.test(id) || !name) continue
    const student = found.get(id) ?? { id, name, areas: [] }
    const area = dutyArea(row)
    if (area && !student.areas.includes(area)) student.areas.push(area)
    found.set(id, student)
  }
  return [...found.values()]
}

/** `09:05`, and `125:00` after two hours. */
export const elapsed = (milliseconds: number): string => clockOf(Math.floor(Math.max(0, milliseconds) / 1000))

/** Who of a list did not clean, with a word about it. */
export interface Participation {
  absentStudentIds: string[]
  participationNote: string
}

const LONGEST_NOTE = 500

/** What a page says of who did not clean. Throws, in words for people, when it cannot be. */
export function readParticipation(given: unknown, known: readonly string[], unknownStudent: string): Participation {
  const { absentStudentIds, participationNote } = fields(given)
  const absent = list(absentStudentIds).map(text)
  const isSound = Array.isArray(absentStudentIds) && new Set(absent).size === absent.length && absent.every((id) => known.includes(id))
  if (!isSound) refuse(unknownStudent)
  const note = text(participationNote)
  if (note.length > LONGEST_NOTE) refuse(`备注最多${LONGEST_NOTE}字`)
  return { absentStudentIds: absent, participationNote: note }
}
