/** A command that comes later would surprise another lesson; a teacher's own clock may be as much ahead. */
const MOST_APART_MS = 300_000

/**
 * Whether the class is still to get what a teacher has asked for at the moment `issuedAt`, a number as the school sends it.
 * `schoolTime` is that of the connection. What only calls something off does not ask here: it is never too late.
 */
export function isTimely(issuedAt: unknown, schoolTime: number): boolean {
  return typeof issuedAt === 'number' && Math.abs(schoolTime - issuedAt) <= MOST_APART_MS
}
