import type { StartupPreferences } from '../../desktop/shared/startup-preferences'

export type EntryState = 'missing' | 'invalid' | 'disabled' | 'unknown' | 'enabled' | 'unsupported'
export type TaskState = 'enabled' | 'invalid' | 'conflict' | 'missing' | 'unavailable' | 'unsupported'
export type SavedLoginState = 'missing' | 'corrupt' | 'unreadable' | 'incomplete' | 'ready'
export type StartupState = 'enabled' | 'disabled' | 'needs-repair' | 'unsupported'

/** What will happen at the next logon, as far as this PC can tell; the school is not asked. */
export type StartupCheckStatus = {
  checkedAt: string
  /** Whether this client may change what Windows starts. */
  supported: boolean
  preferences: StartupPreferences
  startup: {
    state: StartupState
    ordinary: { shortcut: EntryState; run: EntryState; enabled: boolean }
    forced: TaskState | 'user-startup'
  }
  login: { state: SavedLoginState }
  automaticLogin: 'off' | 'ready' | 'needs-login'
  minimized: boolean
  onlineValidation: 'not-checked'
}

/** Without a status while an earlier change is still under way. */
export type StartupChange = { success: true; status: StartupCheckStatus } | { success: false; message: string; status?: StartupCheckStatus }

declare module '../../desktop/shared/channels' {
  interface Requests {
    'desktop-startup-check': () => StartupCheckStatus
    'desktop-startup-save': (preferences: StartupPreferences) => StartupChange
    'desktop-startup-repair': () => StartupChange
  }
}
