import { list, text } from '../../desktop/shared/read'
import { setting } from '../../desktop/shared/setting'

/** The addresses that have turned out to be those of one school, the oldest first. */
export const sameSchools = setting('sameSchools', (stored) =>
  list(stored)
    .map((addresses) => list(addresses).map(text).filter(Boolean))
    .filter(({ length }) => length > 1),
)
