/** A record that came from outside: nothing is known of its fields. */
export type Fields = Readonly<Record<string, unknown>>

/** `value` as a record; anything else counts as an empty one. */
export function fields(value: unknown): Fields {
  return isFields(value) ? value : {}
}

export function isFields(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** The first of the named fields that is neither absent, null nor empty text. Name the camelCase form first. */
export function first(record: unknown, ...names: string[]): unknown {
  const source = fields(record)
  for (const name of names) {
    const value = source[name]
    if (value !== undefined && value !== null && value !== '') return value
  }
  return undefined
}

/** The first of the named fields that is neither absent nor null: an empty text, 0 and false are answers too. */
export function firstPresent(record: unknown, ...names: string[]): unknown {
  const source = fields(record)
  return names.map((name) => source[name]).find((value) => value !== undefined && value !== null)
}

/** A text, or a number as text, trimmed; anything else is empty. Ids are compared in this form. */
export function text(value: unknown): string {
  if (typeof value === 'string') return value.trim()
  return typeof value === 'number' && Number.isFinite(value) ? String(value) : ''
}

/** The first filled of the named fields as text. */
export function firstText(record: unknown, ...names: string[]): string {
  return text(first(record, ...names))
}

/** `firstText` of the first record that has a text in any of these fields. */
export function firstTextIn(records: readonly unknown[], ...names: string[]): string {
  return records.map((record) => firstText(record, ...names)).find(Boolean) ?? ''
}

/** The first of the named fields that is neither blank nor 0, as text: that is how the school names nobody. */
export function firstNonZero(record: unknown, ...names: string[]): string {
  return names.map((name) => text(fields(record)[name])).find((value) => value && value !== '0') ?? ''
}

/** The first of the named fields that is neither empty, 0 nor false. */
export function firstTruthy(record: unknown, ...names: string[]): unknown {
  return names.map((name) => fields(record)[name]).find(Boolean)
}

/** Whether a flag is set, in any of the ways in which broadcast records and stored settings write it. */
export function isTrue(value: unknown): boolean {
  return value === true || value === 1 || value === '1' || value === 'true'
}

/** One of the accepted words, the first of which is the default. */
export function word<const Word extends string>(value: unknown, ...accepted: readonly [Word, ...Word[]]): Word {
  return accepted.find((each) => each === value) ?? accepted[0]
}

/** A list; anything else counts as an empty one. */
export function list(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : []
}

/** A number, or a text that reads as one; anything else is NaN, an empty text too. */
export function number(value: unknown): number {
  if (typeof value === 'number') return value
  return typeof value === 'string' && value.trim() ? Number(value) : Number.NaN
}

/** `value`, or the limit that it passes. */
export function between(value: number, lowest: number, highest: number): number {
  return Math.min(highest, Math.max(lowest, value))
}

/** The rows of a server's reply or of a stored envelope, whichever of the known names holds them. */
export function rows(response: unknown): readonly unknown[] {
  const data = fields(response).data ?? response
  return list(Array.isArray(data) ? data : firstPresent(data, 'items', 'list', 'records', 'students', 'cadres', 'tasks'))
}
