/*
 * Reads the raw class list and praise rows for one moment, `at`: who has a birthday that day and
 * what praise is dated that day. Both results pass their names through one `called` function built
 * from the same class list, then drop entries left without a name.
 */
import { chinaDate, recordDate } from '../../desktop/shared/china-time'
import { first, firstText, list } from '../../desktop/shared/read'
import { calledAmong, pupilId, pupilIdIn, pupilName, readPupils } from './pupils'

/** Only pupils with both an id and a name. */
export function namesById(students: unknown): Map<string, string> {
  const names = list(students).map((student) => [pupilId(student), pupilName(student)] as const)
  return new Map(names.filter(([id, name]) => id && name))
}

/**
 * Only month and day are compared: `slice(5)` turns 2024-03-09 into 03-09, so the year of birth
 * plays no part.
 */
export function birthdays(students: unknown, at: number): { name: string }[] {
  const today = chinaDate(at).slice(5)
  const called = calledAmong(readPupils(students))
  return list(students)
    .filter((student) => recordDate(first(student, 'birth_date', 'birthDate', 'birthday')).slice(5) === today)
    .map((student) => ({ name: called({ id: pupilId(student), name: pupilName(student) }) }))
    .filter(({ name }) => name)
}

/** Today's praise, with the pupils' names from the class list where the record has only their ids. */
export function praise(rows: unknown, students: unknown, at: number): { name: string; content: string }[] {
  const today = chinaDate(at)
  const praised = list(rows).filter((row) => recordDate(first(row, 'praise_date', 'created_at', 'createdAt')) === today)
  // Without praise today the class list is not gone through at all.
  const known = praised.length ? students : []
  const names = namesById(known)
  const called = calledAmong(readPupils(known))
  // The name in the row wins over the class list's.
  return praised
    .map((row) => ({
      name: called({ id: pupilIdIn(row), name: pupilName(row) || names.get(pupilIdIn(row)) || '' }),
      content: firstText(row, 'content', 'description', 'praise_content', 'title', 'praise_category'),
    }))
    .filter(({ name, content }) => name && content)
}
