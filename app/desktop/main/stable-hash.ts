import { createHash } from 'node:crypto'

/** A short name for something whose own name is too long or too telling: the same on every PC, and fit for a file. */
export function shortStableHash(value: string): string {
  return createHash('sha256').update(value).digest('hex').slice(0, 16)
}
