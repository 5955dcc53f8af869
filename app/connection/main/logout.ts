import type { Channels } from '../../desktop/main/channels'
import type { Senders } from '../../desktop/main/senders'
import type { Supervision } from '../../desktop/main/supervision'
import type { AuthSession } from './auth-session'

export interface LogoutNeeds {
  invalidateLoginWork: (logout: { fromCourseCard: boolean }) => void
  deleteAuthData: () => void
  closeMainWindowWithoutFloatingRestore: () => void
  createLoginWindow: () => void
}

export type Logout = ReturnType<typeof createLogout>

/** Ends the class's login on this PC; the client goes on with the login window. */
export function createLogout(needs: LogoutNeeds) {
  function logOut(fromCourseCard: boolean) {
    needs.invalidateLoginWork({ fromCourseCard })
    needs.deleteAuthData()
    needs.closeMainWindowWithoutFloatingRestore()
    needs.createLoginWindow()
  }
  return {
    /** From the main window, or because the class is online on another PC. */
    performLogoutAccount: () => logOut(false),
    /** From the course card, which stays switched on for the next class. */
    performCourseCardLogout: () => logOut(true),
  }
}

export function logoutChannels({
  channels,
  senders,
  authSession,
  logout,
  supervision: { requestTeacherApprovalBeforeExit },
}: {
  channels: Channels
  senders: Pick<Senders, 'anyPage'>
  authSession: Pick<AuthSession, 'capture' | 'isCurrent'>
  logout: Logout
  supervision: Pick<Supervision, 'requestTeacherApprovalBeforeExit'>
}): void {
  const approved = (logOut: () => void) => () => {
    const scope = authSession.capture()
    // A teacher may answer minutes later, when another class is logged in.
    return requestTeacherApprovalBeforeExit('logout_account', () => {
      if (authSession.isCurrent(scope)) logOut()
    })
  }
  channels.hear('logout', senders.anyPage, approved(logout.performLogoutAccount))
  channels.hear('logout-account', senders.anyPage, approved(logout.performCourseCardLogout))
}
