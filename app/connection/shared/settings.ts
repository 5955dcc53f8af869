import { fields, list, text } from '../../desktop/shared/read'
import { setting } from '../../desktop/shared/setting'

/** The addresses that have turned out to be those of one school, the oldest first. */
export const sameSchools = setting('sameSchools', (stored) =>
  list(stored)
    .map((addresses) => list(addresses).map(text).filter(Boolean))
    .filter(({ length }) => length > 1),
)

/**
 * The classes that have logged in here, by the address under which their things lie and by their ids: for each its pass phrase as a
 * protected mark, or an empty text where it has logged in without one.
 */
export const knownClasses = setting('knownClasses', (stored) =>
  Object.fromEntries(
    Object.entries(fields(stored)).map(([address, classes]) => [
      address,
      Object.fromEntries(Object.entries(fields(classes)).map(([classId, mark]) => [classId, text(mark)])),
    ]),
  ),
)
