export type ExitRequestType = 'quit_app' | 'logout_account'

/** Every way out of the client goes through here: quitting and logging out. */
export type RequestTeacherApprovalBeforeExit = (type: ExitRequestType, action: () => void | Promise<void>) => Promise<void>

export const requestTeacherApprovalBeforeExit: RequestTeacherApprovalBeforeExit = async (_type, action) => action()
