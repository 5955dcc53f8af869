/** What is stored, as far as this page knows, and what stands in the form. */
export type Draft<Values extends object> = Readonly<{ stored: Values; values: Values }>

const same = (one: unknown, other: unknown) => one === other || JSON.stringify(one) === JSON.stringify(other)
const keysOf = <Values extends object>(values: Values) => Object.keys(values) as (keyof Values)[]

/** Only what the form has differently from what is stored. */
export function editsOf<Values extends object>({ stored, values }: Draft<Values>): Partial<Values> {
  const edited: Partial<Values> = {}
  for (const key of keysOf(values)) if (!same(values[key], stored[key])) edited[key] = values[key]
  return edited
}

export const isEdited = (draft: Draft<object>) => keysOf(editsOf(draft)).length > 0

/** After values changed elsewhere: the form shows them, but keeps what was edited in it. */
export function follow<Values extends object>({ stored, values }: Draft<Values>, news: Partial<Values>): Draft<Values> {
  const next = { ...values, ...news }
  for (const key of keysOf(news)) if (!same(values[key], stored[key])) next[key] = values[key]
  return { stored: { ...stored, ...news }, values: next }
}

/** After `saved` was stored, some of it perhaps in another form: what was edited while that went on is still to be saved. */
export function settle<Values extends object>(draft: Draft<Values>, saved: Partial<Values>, corrected: Partial<Values> = {}) {
  return follow({ ...draft, stored: { ...draft.stored, ...saved } }, corrected)
}
