/** A command that comes later would surprise another lesson. */
const OLDEST_MS = 300_000
/** The clocks of phones and schools differ. */
const MOST_AHEAD_MS = 120_000

/**
 * Whether the class is still to get what a teacher has asked for at the moment `issuedAt`, a number as the school sends it.
 * `schoolTime` is that of the connection. What is only called off is never too late.
 */
export function isTimely(issuedAt: unknown, schoolTime: number): boolean {
  const age = typeof issuedAt === 'number' ? schoolTime - issuedAt : Number.NaN
  return age <= OLDEST_MS && age >= -MOST_AHEAD_MS
}
