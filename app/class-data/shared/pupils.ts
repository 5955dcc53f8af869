import { type Fields, first, firstPresent, firstText, isFields, list, text } from '../../desktop/shared/read'

/** One of the class, as every page that shows pupils knows them. */
export interface Pupil {
  /** Stands for the pupil wherever pages, seats and groups speak of one. */
  id: string
  name: string
  /** Empty when the class has given none. */
  number: string
  /** The school's own row, with whatever else a feature needs of it. */
  record: Fields
}

export const pupilName = (record: unknown) => firstText(record, 'student_name', 'studentName', 'name', 'real_name', 'nickname')

/** The class list, each pupil once. A row that names nobody still is a pupil: the class has to be complete. */
export function readPupils(students: unknown): Pupil[] {
  const pupils = new Map<string, Pupil>()
  for (const [position, record] of list(students).entries()) {
    if (!isFields(record)) continue
    const id = text(first(record, 'id', 'student_id', 'studentId', 'user_id')) || `student-${position}`
    const number = text(firstPresent(record, 'seat_number', 'seatNumber', 'seat_no', 'seatNo', 'student_number', 'studentNumber'))
    pupils.set(id, { id, name: pupilName(record) || `学生${id}`, number, record })
  }
  return [...pupils.values()]
}

/** 2 before 10, and whoever has no number last. */
export const inNumberOrder = <Who extends Pick<Pupil, 'id' | 'number'>>(pupils: readonly Who[]): Who[] =>
  [...pupils].sort(
    (one, other) =>
      Number(!one.number) - Number(!other.number) || collator.compare(one.number, other.number) || collator.compare(one.id, other.id),
  )

const collator = new Intl.Collator('zh-CN', { numeric: true })
