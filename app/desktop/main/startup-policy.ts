import { appendFileSync, mkdirSync, statSync, truncateSync } from 'node:fs'
import { dirname } from 'node:path'
import { fields } from '../shared/read'
import type { Clock } from './clock'
import type { Settings } from './settings'

export type StartupPreferences = { forceStartup: boolean; autoLogin: boolean; startMinimized: boolean }

const DIAGNOSTICS_LIMIT_BYTES = 131_072

/** How the client comes up by itself, and a small local record of how it did. */
export function createStartupPolicy({
  settings,
  clock,
  diagnosticsFile,
  getDefaultMinimized,
}: {
  settings: Settings
  clock: Clock
  diagnosticsFile: string
  getDefaultMinimized: () => boolean
}) {
  function get(): StartupPreferences {
    const stored = fields(settings.getSync('desktopStartup'))
    return {
      forceStartup: stored.forceStartup === true,
      autoLogin: stored.autoLogin !== false,
      startMinimized: stored.startMinimized === undefined ? getDefaultMinimized() : stored.startMinimized === true,
    }
  }

  return {
    get,
    /** Never holds a credential, and never stops the start. */
    record(event: string) {
      try {
        mkdirSync(dirname(diagnosticsFile), { recursive: true })
        if ((statSync(diagnosticsFile, { throwIfNoEntry: false })?.size ?? 0) >= DIAGNOSTICS_LIMIT_BYTES) truncateSync(diagnosticsFile)
        appendFileSync(diagnosticsFile, `${JSON.stringify({ at: new Date(clock.now()).toISOString(), event, ...get() })}\n`)
      } catch {
        // Diagnostics are a help, not a duty.
      }
    },
  }
}
export type StartupPolicy = ReturnType<typeof createStartupPolicy>
