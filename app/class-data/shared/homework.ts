import { chinaDate, recordDate } from '../../desktop/shared/china-time'
import { inChineseOrder } from '../../desktop/shared/chinese-order'
import { first, firstText, list, text } from '../../desktop/shared/read'
import { calledAmong, pupilIdIn, readPupils } from './pupils'
import { namesById } from './students'

export type TodayHomework = { id: string; subject: string; content: string; note: string }
export type MissingHomework = { date: string; subject: string; count: number; students: { id: string; name: string }[] }

const OVER = ['completed', 'closed', 'cancelled', 'overdue']

/** What was set today, and what was set before and is not due yet. */
export function homework(rows: unknown, at: number): TodayHomework[] {
  const today = chinaDate(at)
  return list(rows).flatMap((row) => {
    const start = recordDate(first(row, 'assign_date', 'homework_date', 'created_at', 'createdAt'))
    const due = dueDate(row)
    const content = firstText(row, 'description', 'content', 'homework_title', 'title')
    const isOpen = start && (start === today || (start < today && due >= today)) && !OVER.includes(firstText(row, 'status').toLowerCase())
    if (!isOpen || !content) return []
    const [, month, day] = /^\d{4}-(\d\d)-(\d\d)$/.exec(due) ?? []
    const note = day ? `${month}/${day} 截止` : ''
    return [{ id: firstText(row, 'id'), subject: firstText(row, 'subject', 'subject_name') || '作业', content, note }]
  })
}

/** Who owes homework that is due today, by subject. Only what a teacher registered by hand counts. */
export function missingHomework(rows: unknown, students: unknown, classId: unknown, at: number): MissingHomework[] {
  const today = chinaDate(at)
  const owed = list(rows).filter(
    (row) =>
      isRegisteredByHand(row) &&
      firstText(row, 'status') === 'overdue' &&
      dueDate(row) === today &&
      firstText(row, 'class_id', 'classId') === text(classId),
  )
  if (!owed.length) return []

  const ownStudents = list(students).filter((student) => isIn(student, text(classId)))
  const names = namesById(ownStudents)
  const called = calledAmong(readPupils(ownStudents))
  const subjects = new Map<string, Map<string, string>>()
  for (const row of owed) {
    const id = pupilIdIn(row)
    const name = names.get(id)
    const subject = firstText(row, 'subject')
    if (name && subject) subjects.set(subject, (subjects.get(subject) ?? new Map<string, string>()).set(id, name))
  }
  return [...subjects]
    .sort(([one], [other]) => inChineseOrder(one, other))
    .map(([subject, owing]) => ({
      date: today,
      subject,
      count: owing.size,
      students: [...owing].map(([id, name]) => ({ id, name: called({ id, name }) })),
    }))
}

/** Whether a teacher has registered by hand that a pupil's homework is missing. */
export function isRegisteredByHand(row: unknown): boolean {
  const subject = firstText(row, 'subject')
  return firstText(row, 'description').startsWith('手工登记欠交') || (subject !== '' && firstText(row, 'title') === `${subject}作业未交`)
}

function isIn(student: unknown, classId: string): boolean {
  const owner = firstText(student, 'current_class_id', 'class_id', 'classId')
  return (!owner || owner === classId) && firstText(student, 'status') !== 'deleted'
}

export function dueDate(row: unknown): string {
  return recordDate(first(row, 'due_date', 'dueDate'))
}
