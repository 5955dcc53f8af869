import { createEvents } from './events'

export type ExitRequestType = 'quit_app' | 'logout_account'

/** What somebody outside the classroom may decide about this PC. */
export interface Supervisor {
  /** While the client is locked, the main window can be neither minimised nor closed. */
  isLocked: () => boolean
  /** Runs `action` once the school has nothing against it. */
  requestTeacherApprovalBeforeExit: (type: ExitRequestType, action: () => void | Promise<void>) => Promise<void>
}

/** Every way out of the client goes through here, and nothing is held back until somebody takes over. */
export function createSupervision({ quitProgram }: { quitProgram: () => void }) {
  let supervisor: Supervisor = {
    isLocked: () => false,
    requestTeacherApprovalBeforeExit: async (_type, action) => action(),
  }
  const events = createEvents<{ locked: () => void; unlocked: () => void }>('supervision')
  let asking = 0
  const requestTeacherApprovalBeforeExit: Supervisor['requestTeacherApprovalBeforeExit'] = async (type, action) => {
    asking++
    try {
      await supervisor.requestTeacherApprovalBeforeExit(type, action)
    } finally {
      asking--
    }
  }
  return {
    on: events.on,
    /** To be called by the feature that locks the PC: what must not go on behind the lock ends then. */
    tellLocked: () => events.tell('locked'),
    /** The lock is gone, and the main window has the screen. */
    tellUnlocked: () => events.tell('unlocked'),
    /** Somebody wants to leave, and the school has not answered yet. */
    isExitAsked: () => asking > 0,
    isLocked: () => supervisor.isLocked(),
    requestTeacherApprovalBeforeExit,
    /** For everyone in the classroom who wants to end the client. */
    quitWithApproval: () =>
      void requestTeacherApprovalBeforeExit('quit_app', quitProgram).catch((error) => console.error('[exit] not quit:', error)),
    takeOver(next: Partial<Supervisor>) {
      supervisor = { ...supervisor, ...next }
    },
  }
}

export type Supervision = ReturnType<typeof createSupervision>
