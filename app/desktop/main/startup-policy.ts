import { appendFileSync, mkdirSync, statSync, truncateSync } from 'node:fs'
import { dirname } from 'node:path'
import { fields } from '../shared/read'
import type { StartupPreferences } from '../shared/startup-preferences'
import type { Clock } from './clock'
import { backUpOnce, type CompactSettings, type Settings } from './settings'

const DIAGNOSTICS_LIMIT_BYTES = 131_072
const MINIMIZED_DEFAULT_MARK = 'startupMinimizedDefault20261124'

export function normalizeStartupPreferences(stored: unknown, getDefaultMinimized: () => boolean): StartupPreferences {
  const { forceStartup, autoLogin, startMinimized } = fields(stored)
  return {
    forceStartup: forceStartup === true,
    autoLogin: autoLogin !== false,
    startMinimized: startMinimized === undefined ? getDefaultMinimized() : startMinimized === true,
  }
}

/** Once on each PC: the client stays out of sight until somebody opens it. What teachers choose later is kept. */
export function applyStartupMinimizedDefault(settings: CompactSettings): boolean {
  const document = fields(settings.getSync())
  if (document[MINIMIZED_DEFAULT_MARK] === true) return false
  backUpOnce(settings.file(), 'before-minimized-default-20261124')
  settings.setSync({
    ...document,
    desktopStartup: { ...fields(document.desktopStartup), startMinimized: true },
    welcomeQuoteSettings: { ...fields(document.welcomeQuoteSettings), mainWindowManualExpandOnly: true, showWelcomeOnStartup: false },
    mainWindowManualExpandOnlyEnabled: true,
    [MINIMIZED_DEFAULT_MARK]: true,
  })
  return true
}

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
  const get = () => normalizeStartupPreferences(settings.getSync('desktopStartup'), getDefaultMinimized)

  return {
    get,
    /** Never holds a credential, and never stops the start. */
    record(event: string, found: { loginState?: string; startupState?: string } = {}) {
      try {
        mkdirSync(dirname(diagnosticsFile), { recursive: true })
        if ((statSync(diagnosticsFile, { throwIfNoEntry: false })?.size ?? 0) >= DIAGNOSTICS_LIMIT_BYTES) truncateSync(diagnosticsFile)
        appendFileSync(diagnosticsFile, `${JSON.stringify({ at: new Date(clock.now()).toISOString(), event, ...get(), ...found })}\n`)
      } catch {
        // Diagnostics are a help, not a duty.
      }
    },
  }
}
export type StartupPolicy = ReturnType<typeof createStartupPolicy>
