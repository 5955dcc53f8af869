/** How long anybody in the classroom can still say no. */
export const SHUTDOWN_COUNTDOWN_SECONDS = 120

/** When a teacher wants this PC to be shut down: once, or every week. There is one plan at most. */
export interface RemoteShutdownPlan {
  /** Changes with each plan. */
  id: string
  /** When its countdown begins, by the school's clock; for a weekly plan, the next time by this PC's. */
  shutdownAt: number
  /** The class that was logged in. */
  scope: string
  createdAt: number
  /** 0 = Sunday to 6 = Saturday. */
  repeatDays?: number[]
  /** `HH:MM`. */
  time?: string
}

/** What the school and the settings centre see. */
export interface RemoteShutdownSnapshot {
  plan: RemoteShutdownPlan | null
  countdownDeadline: number | null
  reportedAt: number
}

/** Why a countdown has ended without a shutdown. */
export type CancelReason =
  'cancelled_by_user' | 'remote' | 'local' | 'rescheduled' | 'expired_or_changed' | 'class_changed' | 'logout' | 'system_suspend'

/** The countdown during which anybody in the classroom can keep the PC running. */
export interface ShutdownConfirmationPayload {
  phase: 'idle' | 'pending' | 'executing' | 'cancelled' | 'error'
  /** 0 unless it is pending. */
  deadline: number
  remainingSeconds: number
  message: string
  reason?: CancelReason
}
