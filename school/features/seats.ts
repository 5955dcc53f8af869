/*
 * Serves the seating plan and the study groups of a class, both worked out afresh from its pupils
 * whenever they are asked for. Changing places alters the pupils' own rows and columns, so the
 * route, the snapshot and the announcement agree.
 */
import type { ClassId, Ground } from '../ground'
import { ok } from '../http'
import { SEATS } from '../sample'

declare module '../ground' {
  interface Features {
    seats: ReturnType<typeof seats>
  }
}

const GROUPS = ['晨星', '远航', '拾光', '青松', '蓝鲸', '向阳']

/** Where everybody sits, and in which group. */
export function seats({ next, findClass, byClass, pupils, routes, snapshots, announce }: Ground) {
  // Stands for the last change of seats; the snapshot gives it as it is, the announcement as an
  // ISO time.
  const changes = byClass(() => ({ at: next() }))

  // The room grows with its pupils: somebody in row 9 makes nine rows even if the sample has
  // eight.
  const layout = (classId?: ClassId) => ({
    class: { id: findClass(classId).id, class_name: findClass(classId).name },
    layout: { ...SEATS, rows: Math.max(SEATS.rows, ...pupils.of(classId).map(({ row }) => row)), podiumPosition: 'top', isDefault: false },
    seats: pupils.of(classId).map(({ id, name, number, row, col }) => ({
      student_id: id,
      student_name: name,
      row_number: row,
      col_number: col,
      seat_number: number,
      seat_type: 'normal',
    })),
  })

  const groups = (classId: number) =>
    GROUPS.map((name, group) => {
      // Deals pupils out in turn: with six groups, indexes 0, 6 and 12 meet in the first. The
      // first member leads, and an empty group has no leader.
      const members = pupils.of(classId).filter((_, index) => index % GROUPS.length === group)
      return { name: `${name}组`, studentIds: members.map(({ id }) => id), leaderStudentId: members[0]?.id }
    })

  routes({ 'GET /api/v2/seats/display/:classId': ({ classId }) => ok(layout(classId)) })
  snapshots({
    seatLayout: (classId) => ({ data: layout(classId), updatedAt: changes(classId).at }),
    studentGroups: (classId) => ({
      data: {
        students: pupils.of(classId).map(({ id, name }) => ({ id, name })),
        schemes: [{ id: 1, name: '学习小组', groups: groups(classId) }],
      },
    }),
  })

  return {
    onDesk: (classId: number) => pupils.of(classId),
    /** Two pupils change places. */
    change(first: string, second: string, classId?: ClassId) {
      const [one, other] = [pupils.find(first, classId), pupils.find(second, classId)]
      // Kept aside because the next line overwrites them.
      const { row, col } = one
      Object.assign(one, { row: other.row, col: other.col })
      Object.assign(other, { row, col })
      // Set before announcing, which reads it for the version.
      changes(classId).at = next()
      announce(['seats'], classId, { seatLayout: layout(classId), seatLayoutVersion: new Date(changes(classId).at).toISOString() })
    },
  }
}
