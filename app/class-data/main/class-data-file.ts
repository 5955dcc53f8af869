import { createHash } from 'node:crypto'
import type { Clock } from '../../desktop/main/clock'
import { readJson, writeWhole } from '../../desktop/main/files'
import type { Settings } from '../../desktop/main/settings'
import { fields } from '../../desktop/shared/read'
import type { StoredClassData } from './client-class-data'

/** A reconnection changes a dozen modules at once: they are written together. */
const WRITE_AFTER_MS = 1000

/** The setting in which earlier versions kept it: all that an updated client has when the school is down. */
const OLD_PLACE = 'clientClassData'

/**
 * Keeps the class's data for the morning on which the school's server is down; only the last login's.
 * It has a file of its own, since the settings are written whole at each change of a setting.
 */
export function createClassDataFile({ path, clock, settings }: { path: string; clock: Clock; settings: Settings }) {
  let unwritten: { key: string; data: StoredClassData } | null = null
  let cancel = () => {}

  function flush(): void {
    cancel()
    if (!unwritten) return
    const { key, data } = unwritten
    unwritten = null
    try {
      writeWhole(path, JSON.stringify({ [key]: data }), 0o600)
      settings.unsetSync(OLD_PLACE)
    } catch (error) {
      console.warn('[client-class-data] local persistence unavailable; memory data retained', error)
    }
  }

  return {
    /** `earlier` is the identity by which earlier versions knew the login. */
    load(identity: string, earlier: string): unknown {
      const kept = readJson(path)
      return kept === undefined ? fields(settings.getSync(OLD_PLACE))[keyOf(earlier)] : fields(kept)[keyOf(identity)]
    },
    save(identity: string, data: StoredClassData): void {
      if (!unwritten) cancel = clock.after(WRITE_AFTER_MS, flush)
      unwritten = { key: keyOf(identity), data }
    },
    flush,
  }
}

/** An identity holds a credential, which has no place in this file. */
const keyOf = (identity: string) => createHash('sha256').update(identity).digest('hex')
