import { list, text } from '../../desktop/shared/read'

export const VIOLATION_TYPES: readonly string[] = [
  '迟到早退',
  '旷课缺席',
  '课堂纪律',
  '作业未交',
  '考试作弊',
  '打架斗殴',
  '破坏公物',
  '其他',
]

export const SEVERITIES: readonly string[] = ['轻微', '一般', '严重', '特别严重']

export const LONGEST_TYPE = 20

const cut = (name: unknown) => text(name).slice(0, LONGEST_TYPE).trim()

/** The types that a class has added of its own, from what this PC keeps of them. */
export function readCustomTypes(stored: string | null): string[] {
  try {
    return addCustomTypes([], list(JSON.parse(stored ?? '[]')))
  } catch {
    return []
  }
}

/** Adds types of a class's own at the end, without those that are there already or built in. */
export function addCustomTypes(types: readonly string[], names: readonly unknown[]): string[] {
  const added = names.map(cut).filter((name) => name && !VIOLATION_TYPES.includes(name))
  return [...new Set([...types, ...added])]
}

/** The type that a name stands for; empty when it is none. */
export const typeNamed = cut

/** The whole number that an entry begins with; 0 when it begins with none. */
export const pointsDeducted = (entry: string): number => Math.max(0, Number.parseInt(entry, 10) || 0)
