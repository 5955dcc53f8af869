import type { ClassData } from '../../class-data/main'
import type { Confirmations } from '../../confirmations/main'
import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { createHygieneConfirmation } from './hygiene-confirmation'
import { createHygieneRecords } from './hygiene-records'

/** Who cleans the classroom, and whether it was done. */
export function createHygiene(
  core: Core,
  needs: { connection: Connection; classData: Pick<ClassData, 'called' | 'getClassDataCache' | 'isBreak'>; confirmations: Confirmations },
): void {
  const hygiene = createHygieneConfirmation(core, needs)
  createHygieneRecords(core, { ...needs, hygiene })
}
