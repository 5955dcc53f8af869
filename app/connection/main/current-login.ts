import type { BrowserWindow } from 'electron'
import type { Clock } from '../../desktop/main/clock'
import { createEvents } from '../../desktop/main/events'
import { type Announcer, sendWhenLoaded } from '../../desktop/main/pushes'
import type { Senders } from '../../desktop/main/senders'
import type { AuthData } from '../shared/auth'
import type { LoginChoices } from '../shared/login'
import type { AuthScope, AuthSession } from './auth-session'

/** The moments of a login that features join. */
export type LoginEvents = {
  /** The login's windows and unfinished work go: at a logout, and when another login takes its place. */
  left: () => void
  /** Somebody has logged in on the login page. The main window is still to come. */
  entered: (auth: AuthData, choices: LoginChoices) => void
  /** The saved login goes on at a start of the client. */
  restored: (auth: AuthData) => void
  /** The class needs its live connection from now on, until `disconnect`, which comes before the class has gone. */
  connect: (auth: AuthData) => void
  disconnect: () => void
  /** Nobody is logged in any more. */
  loggedOut: (logout: { fromCourseCard: boolean }) => void
}

/** What the login needs of the main window. */
export interface LoginMainWindow {
  current(): BrowserWindow | null
  createMainWindow(options?: { showExisting?: boolean }): void
  hideMainWindowAndRestoreFloating(): boolean
  scheduleMinimizeMainToFloatingAfterLoad(): void
  comesUpAtStart(): boolean
}

/** Binds the client's work to the class that is logged in. */
export function createCurrentLogin({
  clock,
  announcer,
  senders,
  authSession,
  readAuthData,
  findKept,
  isPcKnown,
  mainWindow,
  takeLoginChoices,
  closeLoginWindow,
}: {
  clock: Clock
  announcer: Announcer
  senders: Pick<Senders, 'page'>
  authSession: AuthSession
  readAuthData: () => AuthData | null
  /** Adds to a new login where this PC keeps the class's things. */
  findKept: (auth: AuthData) => AuthData
  /** Whether the disk is known to be in the PC that it was in before. */
  isPcKnown: () => boolean
  mainWindow: LoginMainWindow
  takeLoginChoices: () => LoginChoices
  closeLoginWindow: () => void
}) {
  const events = createEvents<LoginEvents>('login')
  let classId: string | number | null = null

  /** The grading pages read their state again; on `auth` they also forget the class they had. */
  function notifyPaperGradingChange(kind: 'auth' | 'records' = 'records'): void {
    announcer.pushToPages(senders.page('ai-grading'), 'paper-grading-state-changed', { kind })
  }

  /** Once its page has loaded, the main window stays up or goes away. */
  function settleMainWindow(): void {
    const window = mainWindow.current()
    if (!window) return
    const settle = () => {
      if (!window.isDestroyed()) mainWindow.scheduleMinimizeMainToFloatingAfterLoad()
    }
    sendWhenLoaded(window, () => void clock.after(0, settle))
  }

  return {
    on: events.on,
    classId: () => classId,
    notifyPaperGradingChange,

    /** Makes a new login the class's own. False when a later attempt has overtaken it. */
    completeDesktopLogin(scope: AuthScope, given: AuthData, answer?: () => void): boolean {
      const auth = findKept(given)
      if (!authSession.commit(scope, isPcKnown() ? auth : { ...auth, madeBeforeCheck: true })) return false
      notifyPaperGradingChange('auth')
      events.tell('left')
      classId = auth.classId ?? null
      events.tell('entered', auth, takeLoginChoices())
      answer?.()
      events.tell('connect', auth)
      mainWindow.createMainWindow()
      settleMainWindow()
      // Only now: with no window left, the client would quit.
      closeLoginWindow()
      return true
    },

    /** Takes the saved login up again at a start. The live connection is the caller's to begin, by `connect`. */
    openMainWindowWithAuth(auth = readAuthData()): boolean {
      if (!auth) return false
      classId = auth.classId ?? null
      const show = mainWindow.comesUpAtStart()
      mainWindow.createMainWindow({ showExisting: show })
      events.tell('restored', auth)
      settleMainWindow()
      // The floating widgets need not wait for the main window's page.
      if (!show) clock.after(0, () => mainWindow.hideMainWindowAndRestoreFloating())
      return true
    },

    /** Begins the live connection of a login that was taken up again. */
    connect(): void {
      const auth = readAuthData()
      if (auth) events.tell('connect', auth)
    },

    /** Ends all work of the login. The saved login and the main window are the caller's to remove. */
    invalidateLoginWork(logout: { fromCourseCard: boolean }): void {
      events.tell('left')
      authSession.invalidate()
      notifyPaperGradingChange('auth')
      events.tell('loggedOut', logout)
      events.tell('disconnect')
      classId = null
    },
  }
}

export type CurrentLogin = ReturnType<typeof createCurrentLogin>
