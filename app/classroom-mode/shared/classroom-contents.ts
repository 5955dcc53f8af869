import { chinaDate, validDate } from '../../desktop/shared/china-time'
import { type ClassroomMode, MODES } from '../../desktop/shared/classroom-modes'
import { fields, isFields } from '../../desktop/shared/read'

/** What the class is to read, or to do in 自习. */
export interface ClassroomContent {
  text: string
  /** The day that it is for, `YYYY-MM-DD`. */
  date: string
}

export type ClassroomContents = Partial<Record<ClassroomMode, ClassroomContent>>

export const LONGEST_CONTENT = 4000

export function readContents(given: unknown): ClassroomContents {
  const found = MODES.flatMap((mode) => {
    const said = fields(given)[mode]
    if (!isFields(said) || typeof said.text !== 'string' || !validDate(said.date)) return []
    return [[mode, { text: said.text.trim().slice(0, LONGEST_CONTENT), date: said.date }] as const]
  })
  return Object.fromEntries(found)
}

/** The text that the class is to read today; one from yesterday does not count any more. */
export function todaysContent(contents: ClassroomContents, mode: ClassroomMode, now: number): string {
  const content = contents[mode]
  return content?.date === chinaDate(now) ? content.text : ''
}
