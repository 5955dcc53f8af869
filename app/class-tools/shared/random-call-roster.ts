import { fields, firstText, list, text } from '../../desktop/shared/read'

export type StudentGroup = { name: string; members: number }

export type GroupScheme = { name: string; groups: StudentGroup[] }

/** Whom a random call draws from: one name for each pupil, and the groups that hold any of them. */
export type TrayRandomCallRoster = { className: string; students: string[]; schemes: GroupScheme[] }

export const getStudentNameForRandomCall = (student: unknown) =>
  firstText(student, 'student_name', 'studentName', 'name', 'real_name', 'nickname')

export function trayRandomCallRoster({
  auth,
  students,
  studentGroups,
}: {
  auth: unknown
  students: readonly unknown[]
  studentGroups: unknown
}): TrayRandomCallRoster {
  const names = new Map<string, string>()
  for (const [position, student] of students.entries()) {
    const name = getStudentNameForRandomCall(student)
    if (name) names.set(firstText(student, 'id', 'student_id') || `row-${position}`, name)
  }

  const groupsOf = (scheme: unknown): StudentGroup[] =>
    list(fields(scheme).groups)
      .map((group) => ({
        name: firstText(group, 'name'),
        members: new Set(
          list(fields(group).studentIds)
            .map(text)
            .filter((id) => names.has(id)),
        ).size,
      }))
      .filter(({ name, members }) => name && members)

  return {
    className: firstText(auth, 'className') || '当前班级',
    students: [...names.values()],
    schemes: list(fields(studentGroups).schemes)
      .map((scheme) => ({ name: firstText(scheme, 'name') || '班级分组', groups: groupsOf(scheme) }))
      .filter(({ groups }) => groups.length),
  }
}
