import type { PaperGradingStudent } from './papers'

/** More names would not be read on the stand's screen. */
const MOST_NAMES = 5
const MOST_SEATS = 3

/** Names the pupils by whose seat numbers a class cannot hand in one after another: they have none, or share one. Empty when all are in order. */
export function seatNumberFault(students: readonly PaperGradingStudent[]): string {
  const bySeat = new Map<string, string[]>()
  for (const { seatNumber, name } of students) bySeat.set(seatNumber, [...(bySeat.get(seatNumber) ?? []), name])
  const missing = bySeat.get('') ?? []
  const doubled = [...bySeat].filter(([seat, { length }]) => seat && length > 1)
  const shared = doubled.slice(0, MOST_SEATS).map(([seat, names]) => `${seat}号 ${few(names)}`)
  return [
    ...(missing.length ? [`未设座号：${few(missing)}`] : []),
    ...(shared.length ? [`座号重复：${shared.join('，')}${doubled.length > MOST_SEATS ? ` 等 ${doubled.length} 个座号` : ''}`] : []),
  ].join('；')
}

const few = (names: readonly string[]) =>
  `${names.slice(0, MOST_NAMES).join('、')}${names.length > MOST_NAMES ? ` 等 ${names.length} 人` : ''}`
