import type { Channels } from '../../desktop/main/channels'
import type { Senders } from '../../desktop/main/senders'
import type { Supervision } from '../../desktop/main/supervision'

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
  logout,
  supervision: { requestTeacherApprovalBeforeExit },
}: {
  channels: Channels
  senders: Senders
  logout: Logout
  supervision: Supervision
}): void {
  channels.hear('logout', senders.anyPage, () => requestTeacherApprovalBeforeExit('logout_account', logout.performLogoutAccount))
  channels.hear('logout-account', senders.anyPage, () => requestTeacherApprovalBeforeExit('logout_account', logout.performCourseCardLogout))
}
