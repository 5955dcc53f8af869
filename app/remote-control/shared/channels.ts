import type { Outcome } from '../../desktop/shared/outcome'
import type { RemoteShutdownSnapshot, ShutdownConfirmationPayload } from './shutdown'

/** What pages may know of the lock: never a code. */
export interface AppLockState {
  active: boolean
  /** The teacher has given a code with it. */
  hasCode: boolean
  /** The class has logged out meanwhile: only a code opens the lock, no phone. */
  isLeft: boolean
}

/** Whether the client is on its way out, and how far a teacher's approval has come. */
export interface ExitFlowState {
  busy: boolean
  phase: 'idle' | 'checking' | 'creating' | 'waiting' | 'finishing' | 'executing'
  message: string
  requestType: 'quit_app' | 'logout_account' | ''
}

/** What a school asks of a class that wants to leave. */
export interface DeviceExitApprovalSettings {
  requireForQuit: boolean
  requireForLogout: boolean
  emailNotify: boolean
}

/** What the window says in which a class types its exit code. */
export interface ExitCodeRequest {
  title: string
  requestId: string
  expiresAt: string
}

declare module '../../desktop/shared/channels' {
  interface Requests {
    'get-app-lock-state': () => AppLockState
    /** The code that somebody typed on the lock. */
    'app-lock-overlay-unlocked': (code: string) => Outcome
    /** The code that somebody typed on the lock in the main window. */
    'release-app-lock-always-on-top': (code: string) => Outcome

    'get-shutdown-confirmation-state': () => ShutdownConfirmationPayload
    'cancel-pending-shutdown': () => Outcome
    'get-remote-shutdown-state': () => RemoteShutdownSnapshot
    'cancel-remote-shutdown-schedule': () => Outcome

    'get-desktop-exit-state': () => ExitFlowState
    'get-device-exit-approval-settings': () => DeviceExitApprovalSettings
    /** Only whether teachers are also told by e-mail is decided here. */
    'save-device-exit-approval-settings': (edited: Partial<DeviceExitApprovalSettings>) => Outcome<{ data: DeviceExitApprovalSettings }>
    'get-exit-approval-request': () => ExitCodeRequest
    'submit-exit-approval-code': (code: string) => Outcome
  }

  interface Messages {
    /** Somebody stands at the locked screen, and may wait for a teacher's phone. */
    'app-lock-touched': () => void
    'cancel-exit-approval': () => void
    'close-remote-shutdown': () => void
  }

  interface Pushes {
    'dashboard-app-lock-control': (state: AppLockState) => void
    'shutdown-confirmation-update': (state: ShutdownConfirmationPayload) => void
    /** The plan has changed: pages that show it read it again. */
    'remote-shutdown-schedule-updated': () => void
    'desktop-exit-state': (state: ExitFlowState) => void
  }
}
