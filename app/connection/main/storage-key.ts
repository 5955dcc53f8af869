import { createHash } from 'node:crypto'
import { text } from '../../desktop/shared/read'
import type { SchoolServer } from './server-config'

/**
 * The name under which this PC keeps what belongs to a class: one for each school's service and class. The address is the
 * one that counted at the start, port included: a standby server serves the same school, and must not hide what is known.
 */
export function createStorageKey({ getDesktopServerBaseUrl }: Pick<SchoolServer, 'getDesktopServerBaseUrl'>) {
  const address = getDesktopServerBaseUrl()
  return (classId: unknown): string =>
    createHash('sha256')
      .update(JSON.stringify([address, text(classId)]))
      .digest('hex')
}
