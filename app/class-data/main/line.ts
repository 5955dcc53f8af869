import type { Connection } from '../../connection/main/connection'
import { type Clock, pause } from '../../desktop/main/clock'

/** A school whose live connection does not come is asked without it. */
const LONGEST_WAIT_MS = 2000

/**
 * The live connection, by which the school tells of changes. What was read before it stands must be read once more, so
 * whoever may wait asks only then: a whole school comes up at the same minute.
 */
export interface Line {
  /** Settles once the live connection stands, or takes too long. */
  settled: () => Promise<void>
  /** Call when the live connection stands. */
  up: () => void
}

export function createLine({
  clock,
  connection,
  firstPages,
}: {
  clock: Clock
  connection: Pick<Connection, 'onGateway' | 'onLogin'>
  firstPages: Promise<void>
}): Line {
  let opening = new AbortController()
  let settled = Promise.resolve()
  function begin(from = Promise.resolve()) {
    // Requests that wait for the line already go on waiting.
    if (opening.signal.aborted) opening = new AbortController()
    const { signal } = opening
    settled = from.then(() => pause(clock, LONGEST_WAIT_MS, signal))
  }
  // At a start the class's pages come first, and only then the connection is made.
  connection.onLogin('restored', () => begin(firstPages))
  connection.onGateway('connecting', () => begin())
  return { settled: () => settled, up: () => opening.abort() }
}

/** For whoever need not wait. */
export const LINE_STANDS: Line = { settled: () => Promise.resolve(), up() {} }
