import type { Outcome } from '../../desktop/shared/outcome'

export type DesktopUpdateSettings = { autoUpdate: boolean; channel: string }

/** What came of looking for newer pages. */
export type RendererPackCheckResult = {
  installed: boolean
  version?: string
  /** Why nothing was installed. */
  skipped?: string
  /** The version of the client that the pack needs. */
  required?: string
  format?: unknown
}

declare module '../../desktop/shared/channels' {
  interface Requests {
    'get-desktop-update-settings': () => DesktopUpdateSettings
    'save-desktop-update-settings': (changes: Partial<DesktopUpdateSettings>) => Outcome<{ data: DesktopUpdateSettings }>
    /** `reload` shows the new pages at once, in the main window only with `reloadMain`. */
    'renderer-pack-check': (how: { force?: boolean; reload?: boolean; reloadMain?: boolean }) => RendererPackCheckResult & {
      error?: string
      /** Updates are switched off in this build. */
      isolatedV2?: true
      active?: { version: string | null; dir: string | null }
    }
  }

  interface Messages {
    'check-for-update': () => void
    'download-update': () => void
    'install-update': () => void
    /** What the school has pushed waits until the main window is put away. */
    'postpone-update': () => void
  }

  // What the main window's update card follows.
  interface Pushes {
    'update-available': (update: { currentVersion: string; newVersion: string; releaseNotes?: unknown; releaseDate?: string }) => void
    'download-progress': (progress: { percent: number; bytesPerSecond: number; transferred: number; total: number }) => void
    'update-downloaded': (update: { version: string }) => void
    'update-error': (message: string) => void
    /** The other fields say why the client does not look for updates. */
    'update-not-available': (current: { version: string; isolatedV2?: true; managedBy?: string; rolloutControlled?: true }) => void
  }
}
