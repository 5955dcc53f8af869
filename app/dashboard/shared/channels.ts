/** `maximize` also takes the window back out of it, and out of full screen. */
export type WindowAction = 'minimize' | 'maximize' | 'close'

export type DashboardWindowState = { maximized: boolean; fullScreen: boolean }

declare module '../../desktop/shared/channels' {
  interface Messages {
    'dashboard-window-action': (action: WindowAction) => void
    /** Whether somebody is choosing how to leave. */
    'dashboard-exit-menu': (isOpen: boolean) => void
    'open-voice-call': () => void

    // Other windows bring the main window forward with one of its tools.
    'open-attendance': () => void
    'open-homework': () => void
    'open-violations': () => void
    'open-points': () => void
    'open-ai-solver': () => void
    'open-contact-teacher': () => void
    'open-quiz': () => void
    'open-seat-display': () => void
    'open-seat-random-call': () => void
  }

  interface Pushes {
    'dashboard-window-state': (state: DashboardWindowState) => void
    /** Follows the message that opens the settings, and says which group of the desktop's settings to show. */
    'edge-shortcuts-open-settings': (group: string) => void
  }
}
