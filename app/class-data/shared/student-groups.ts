import { fields, firstText, list, text } from '../../desktop/shared/read'

/** One way to divide the class. Names may be empty; who shows them says what stands there instead. */
export interface GroupScheme {
  id: string
  name: string
  groups: { name: string; studentIds: string[] }[]
}

/** The schemes that the school has sent, the default one first. */
export const readGroupSchemes = (studentGroups: unknown): GroupScheme[] =>
  list(fields(studentGroups).schemes).map((scheme) => ({
    id: firstText(scheme, 'id'),
    name: firstText(scheme, 'name'),
    groups: list(fields(scheme).groups).map((group) => ({
      name: firstText(group, 'name'),
      studentIds: [...new Set(list(fields(group).studentIds).map(text))],
    })),
  }))

/** The class by a scheme: everybody once, in the first group that lists them; who is in none comes last. */
export function groupPupils<Pupil extends { id: string }>(pupils: readonly Pupil[], { groups }: GroupScheme) {
  const left = new Map(pupils.map((pupil) => [pupil.id, pupil]))
  const sections = groups.map(({ name, studentIds }) => ({
    name: name || '未命名小组',
    pupils: studentIds.flatMap((id) => {
      const pupil = left.get(id)
      return pupil && left.delete(id) ? [pupil] : []
    }),
  }))
  return left.size ? [...sections, { name: '未分组', pupils: [...left.values()] }] : sections
}
