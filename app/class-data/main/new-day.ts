import type { Clock } from '../../desktop/main/clock'
import { DAY_MODULES } from '../../desktop/shared/class-data-modules'
import { fields, text } from '../../desktop/shared/read'
import type { createClassDataSync } from './class-data-sync'
import type { ClientClassData } from './client-class-data'

/** What changes with the date alone. The pupils' rows hold their attendance of today. */
const DAILY_SCOPES = [
  'students',
  'broadcasts',
  'daily-safety',
  'head-teacher-messages',
  'homework',
  'student-praise',
  'ranking',
  'checkins',
]
const ASK_AGAIN_MS = 5 * 60_000

/**
 * Reads what is new with a day. At this PC's midnight the school may still have the old day, and would send yesterday's
 * absent pupils and no duty for today: it is asked again until it answers with the new one.
 */
export function createNewDayReader({
  clock,
  store,
  requestClassDataSync,
}: {
  clock: Clock
  store: Pick<ClientClassData, 'read' | 'sync'>
} & Pick<ReturnType<typeof createClassDataSync>, 'requestClassDataSync'>) {
  let stop = () => {}

  const readDaily = () => store.sync({ scopes: DAILY_SCOPES }).catch((error) => console.error('[client-class-data]', error))
  const datesOfSchool = () => DAY_MODULES.map((module) => text(fields(fields(store.read(module).data).data).date))

  async function askUntilNew(today: string, before: string[], isLate = false): Promise<void> {
    let isCurrent = true
    stop = () => {
      isCurrent = false
    }
    await requestClassDataSync()
    if (!isCurrent) return
    // Where this PC is set to another day, the school's new date is known by being another than before.
    const isNew = datesOfSchool().every((date, index) => !date || date >= today || date !== before[index])
    if (!isNew) stop = clock.after(ASK_AGAIN_MS, () => void askUntilNew(today, before, true))
    else if (isLate) await readDaily()
  }

  return {
    begin(today: string): void {
      stop()
      void readDaily()
      void askUntilNew(today, datesOfSchool())
    },
    stop: () => stop(),
  }
}
