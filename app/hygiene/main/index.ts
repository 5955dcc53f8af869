import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { createHygieneConfirmation, type HygieneConfirmationNeeds } from './hygiene-confirmation'
import { createHygieneRecords } from './hygiene-records'

/** Who cleans the classroom, and whether it was done. */
export function createHygiene(core: Core, needs: HygieneConfirmationNeeds & { connection: Connection }): void {
  const hygiene = createHygieneConfirmation(core, needs)
  createHygieneRecords(core, { ...needs, hygiene })
}
