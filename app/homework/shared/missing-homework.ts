import { dueDate, isRegisteredByHand } from '../../class-data/shared/homework'
import { type CallPupil, calledAmong, type Pupil, pupilIdIn, pupilName } from '../../class-data/shared/pupils'
import { recordDate, validDate } from '../../desktop/shared/china-time'
import { type Fields, fields, first, firstText, text, word } from '../../desktop/shared/read'

/** `deleted`: registered by mistake, or gone from the school's list. */
export type MissingHomeworkStatus = 'overdue' | 'submitted' | 'deleted'

/** Homework that a pupil did not hand in, as it is kept on this PC too. */
export interface MissingHomework {
  /** The school's id for the record; empty while it is not known. */
  id: string
  class_id: string
  student_id: string
  student_name: string
  subject: string
  title: string
  description: string
  assign_date: string
  due_date: string
  status: MissingHomeworkStatus
  updated_at: number
  /** Made up for without this PC's knowledge. */
  resolved_remotely?: true
}

/** The homework of one day and subject. */
export type HomeworkContext = { date: string; subject: string }

/** Nothing for rows of another class, and for those that no teacher registered by hand. */
export function readMissingHomework(row: unknown, classId: string, now: number): MissingHomework | undefined {
  const owner = firstText(row, 'class_id', 'classId')
  const student_id = pupilIdIn(row)
  const subject = firstText(row, 'subject')
  const due_date = dueDate(row)
  if (!isRegisteredByHand(row) || (owner && owner !== classId) || !student_id || !subject || !validDate(due_date)) return undefined
  const assigned = recordDate(first(row, 'assign_date', 'assignDate'))
  const { updated_at, resolved_remotely } = fields(row)
  return {
    id: firstText(row, 'id'),
    class_id: classId,
    student_id,
    student_name: pupilName(row),
    subject,
    title: firstText(row, 'title') || `${subject}作业未交`,
    description: firstText(row, 'description'),
    assign_date: assigned !== due_date && validDate(assigned) ? assigned : due_date,
    due_date,
    status: word(text(fields(row).status), 'overdue', 'submitted', 'deleted'),
    updated_at: typeof updated_at === 'number' && updated_at > 0 ? updated_at : now,
    ...(resolved_remotely === true && { resolved_remotely }),
  }
}

export const isOf = ({ due_date, subject }: MissingHomework, context: HomeworkContext) =>
  due_date === context.date && subject === context.subject

/** The key by which the school's homework knows a pupil: digits alone, since other ids may be those of a register. */
export const pupilKey = (record: Fields) => [record.id, record.student_id, record.user_id].map(text).find((id) => /^\d+$/.test(id)) ?? ''

/** `calledAmong` for whom the school's homework names by that key. */
export const calledByKey = (pupils: readonly Pupil[]): CallPupil =>
  calledAmong(pupils.map(({ name, number, record }) => ({ id: pupilKey(record), name, number })))
