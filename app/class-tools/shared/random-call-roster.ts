import { calledAmong, pupilName, readPupils } from '../../class-data/shared/pupils'
import { readGroupSchemes } from '../../class-data/shared/student-groups'
import { firstText } from '../../desktop/shared/read'

export type StudentGroup = { name: string; members: number }

export type DrawnScheme = { name: string; groups: StudentGroup[] }

/** Whom a random call draws from: one name for each pupil, and the groups that hold any of them. */
export type TrayRandomCallRoster = { className: string; students: string[]; schemes: DrawnScheme[] }

export function trayRandomCallRoster({
  auth,
  students,
  studentGroups,
}: {
  auth: unknown
  students: readonly unknown[]
  studentGroups: unknown
}): TrayRandomCallRoster {
  const pupils = readPupils(students).filter(({ record }) => pupilName(record))
  const ids = new Set(pupils.map(({ id }) => id))

  const schemes = readGroupSchemes(studentGroups).map(({ name, groups }) => ({
    name: name || '班级分组',
    groups: groups
      .map((group): StudentGroup => ({ name: group.name, members: group.studentIds.filter((id) => ids.has(id)).length }))
      .filter((group) => group.name && group.members),
  }))
  return {
    className: firstText(auth, 'className') || '当前班级',
    students: pupils.map(calledAmong(pupils)),
    schemes: schemes.filter(({ groups }) => groups.length),
  }
}
