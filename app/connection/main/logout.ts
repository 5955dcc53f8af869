import type { Channels } from '../../desktop/main/channels'
import { createEvents } from '../../desktop/main/events'
import type { Senders } from '../../desktop/main/senders'
import type { RequestTeacherApprovalBeforeExit } from '../../remote-control/main/exit-flow'

export type LogoutEvents = {
  /** From the main window, or because the class is online on another PC. The floating widgets stay. */
  account: () => void
  /** From the course card. The floating widgets go too. */
  courseCard: () => void
}

export interface LogoutNeeds {
  invalidateLoginWork: () => void
  deleteAuthData: () => void
  closeMainWindowWithoutFloatingRestore: () => void
  createLoginWindow: () => void
}

/** Ends the class's login on this PC; the client goes on with the login window. */
export function createLogout({
  invalidateLoginWork,
  deleteAuthData,
  closeMainWindowWithoutFloatingRestore,
  createLoginWindow,
}: LogoutNeeds) {
  const events = createEvents<LogoutEvents>('logout')

  function logOut(kind: keyof LogoutEvents) {
    invalidateLoginWork()
    // Before the saved login goes: a running countdown still has to say why it ends.
    events.tell(kind)
    deleteAuthData()
    closeMainWindowWithoutFloatingRestore()
    createLoginWindow()
  }

  return {
    /** What a feature closes or switches off at one kind of logout; for both, it joins the login's own events. */
    on: events.on,
    performLogoutAccount: () => logOut('account'),
    performCourseCardLogout: () => logOut('courseCard'),
  }
}

export type Logout = ReturnType<typeof createLogout>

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
