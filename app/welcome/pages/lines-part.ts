import type { SaveOutcome } from '../../settings/kit/settings-panel'
import { parseLines, serializeLines } from '../shared/custom-lines'

interface Part<Values> {
  defaults: Values
  load(): Promise<Values>
  follow(take: (changes: Values) => void): void
  save(edited: Partial<Values>): Promise<SaveOutcome<Values>>
}

/** The same settings, with the list under `key` as the text that people write, one entry a line. */
export function withLines<Values extends { [Name in Key]: readonly unknown[] }, Key extends string>(part: Part<Values>, key: Key) {
  type Written = Omit<Values, Key> & { [Name in Key]: string }
  const written = (values: Values) => ({ ...values, [key]: serializeLines(values[key]) }) as unknown as Written
  return {
    defaults: written(part.defaults),
    load: async () => written(await part.load()),
    follow: (take: (changes: Written) => void) => part.follow((changes) => take(written(changes))),
    async save(edited: Partial<Written>): Promise<SaveOutcome<Written>> {
      const lines = edited[key]
      const outcome = await part.save((lines === undefined ? edited : { ...edited, [key]: parseLines(lines) }) as Partial<Values>)
      return outcome.success ? { ...outcome, stored: written(outcome.stored as Values) } : outcome
    },
  }
}
