import type { Settings } from '../../desktop/main/settings'
import { fields, first, firstText, text } from '../../desktop/shared/read'
import { type CodeDigest, digestCode, NO_CODE, normalizeAppLockCode } from './unlock-code'

/** The lock of this PC. Its code is known by a digest only. */
export interface AppLockPayload extends CodeDigest {
  active: boolean
  classId: string
  /** The id of the command that has locked the PC. */
  requestId: string
  lockedAt: number
  timestamp: number
}

export const UNLOCKED: AppLockPayload = { active: false, ...NO_CODE, classId: '', requestId: '', lockedAt: 0, timestamp: 0 }

/** A lock of this age is from before the holidays: hardly anybody has its code any more. */
const OLD_MS = 7 * 86_400_000
/** For how long the school has to refuse the class until its lock ends: a server that is being renewed may refuse everybody for a while. */
const REFUSED_MS = { old: 5 * 60_000, recent: 60 * 60_000 }

/** Whether a lock keeps its class out for good, which the school has refused for `refusedMs`, so that no phone reaches it. */
export function isHopeless({ lockedAt }: Pick<AppLockPayload, 'lockedAt'>, refusedMs: number, now: number): boolean {
  // An old PC forgets the date while it is off, and is years before its lock.
  const isOld = Math.abs(now - lockedAt) >= OLD_MS
  return refusedMs >= (isOld ? REFUSED_MS.old : REFUSED_MS.recent)
}

const APP_LOCK_PERSISTENCE_KEY = 'appLock.payload'

/** Reads a stored lock. Null unless somebody can open it with a code. Earlier versions kept the code itself. */
export function normalizePersistedAppLockPayload(record: unknown, now: number): AppLockPayload | null {
  const { active, unlockCodeHash, unlockCodeSalt } = fields(record)
  const code = normalizeAppLockCode(first(record, 'unlockCode', 'unlock_code'))
  const digest = code ? digestCode(code) : { unlockCodeHash: text(unlockCodeHash), unlockCodeSalt: text(unlockCodeSalt) }
  if (active !== true || !digest.unlockCodeHash) return null
  const time = (...names: string[]) => {
    const given = Number(first(record, ...names) ?? now)
    return Number.isNaN(given) ? now : given
  }
  return {
    active: true,
    ...digest,
    classId: firstText(record, 'classId', 'class_id'),
    requestId: firstText(record, 'requestId', 'request_id'),
    lockedAt: time('lockedAt', 'locked_at', 'timestamp'),
    timestamp: time('timestamp'),
  }
}

/** Brings a lock over a restart. A disk that refuses does not keep a PC from being locked or opened. */
export function createKeptLock(settings: Settings) {
  return {
    keep(lock: AppLockPayload): void {
      try {
        // Without a code of its own, a lock opens only by the school's code, which not every PC has.
        if (lock.active && lock.unlockCodeHash) settings.setSync(APP_LOCK_PERSISTENCE_KEY, lock)
        else if (settings.hasSync(APP_LOCK_PERSISTENCE_KEY)) settings.unsetSync(APP_LOCK_PERSISTENCE_KEY)
      } catch (error) {
        console.warn('[app-lock] not kept for the next start:', error)
      }
    },
    read: (now: number) => normalizePersistedAppLockPayload(settings.getSync(APP_LOCK_PERSISTENCE_KEY), now),
  }
}
