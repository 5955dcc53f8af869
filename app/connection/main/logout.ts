import type { Channels } from '../../desktop/main/channels'
import type { Senders } from '../../desktop/main/senders'
import type { RequestTeacherApprovalBeforeExit } from '../../remote-control/main/exit-flow'

export interface LogoutNeeds {
  invalidateLoginWork: () => void
  deleteAuthData: () => void
  closeMainWindowWithoutFloatingRestore: () => void
  createLoginWindow: () => void
}

/** Ends the class's login on this PC; the client goes on with the login window. */
export function createLogout(needs: LogoutNeeds) {
  return function performLogoutAccount(): void {
    needs.invalidateLoginWork()
    needs.deleteAuthData()
    needs.closeMainWindowWithoutFloatingRestore()
    needs.createLoginWindow()
  }
}

export function logoutChannels({
  channels,
  senders,
  performLogoutAccount,
  requestTeacherApprovalBeforeExit,
}: {
  channels: Channels
  senders: Senders
  performLogoutAccount: () => void
  requestTeacherApprovalBeforeExit: RequestTeacherApprovalBeforeExit
}): void {
  for (const name of ['logout', 'logout-account'] as const) {
    channels.hear(name, senders.anyPage, () => requestTeacherApprovalBeforeExit('logout_account', performLogoutAccount))
  }
}
