import type { Channels } from '../../desktop/main/channels'
import type { Senders } from '../../desktop/main/senders'
import type { RequestTeacherApprovalBeforeExit } from '../../remote-control/main/exit-flow'

export interface LogoutNeeds {
  invalidateLoginWork: () => void
  deleteAuthData: () => void
  closeMainWindowWithoutFloatingRestore: () => void
  createLoginWindow: () => void
  closeWelcomeWallpaperWindow: () => void
  setCourseDisplayEnabled: (enabled: boolean) => void
  hideFloatingWindow: (options: { preserveLeaveAttendance: boolean }) => void
}

export type Logout = ReturnType<typeof createLogout>

/** Ends the class's login on this PC; the client goes on with the login window. */
export function createLogout(needs: LogoutNeeds) {
  return {
    /** From the main window, or because the class is online on another PC. Only the course card goes of the floating widgets. */
    performLogoutAccount(): void {
      needs.invalidateLoginWork()
      needs.closeWelcomeWallpaperWindow()
      needs.setCourseDisplayEnabled(false)
      needs.deleteAuthData()
      needs.closeMainWindowWithoutFloatingRestore()
      needs.createLoginWindow()
    },
    /** From the course card, which stays switched on for the next class. All floating widgets go. */
    performCourseCardLogout(): void {
      needs.invalidateLoginWork()
      needs.deleteAuthData()
      needs.closeMainWindowWithoutFloatingRestore()
      needs.hideFloatingWindow({ preserveLeaveAttendance: false })
      needs.createLoginWindow()
    },
  }
}

export function logoutChannels({
  channels,
  senders,
  logout,
  requestTeacherApprovalBeforeExit,
}: {
  channels: Channels
  senders: Senders
  logout: Logout
  requestTeacherApprovalBeforeExit: RequestTeacherApprovalBeforeExit
}): void {
  channels.hear('logout', senders.anyPage, () => requestTeacherApprovalBeforeExit('logout_account', logout.performLogoutAccount))
  channels.hear('logout-account', senders.anyPage, () => requestTeacherApprovalBeforeExit('logout_account', logout.performCourseCardLogout))
}
