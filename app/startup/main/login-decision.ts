import type { Connection } from '../../connection/main/connection'
import type { AuthData } from '../../connection/shared/auth'
import type { StartupPolicy } from '../../desktop/main/startup-policy'
import { text } from '../../desktop/shared/read'

export interface LoginDecisionNeeds {
  policy: StartupPolicy
  /** `--show-login-window`: the saved login is not used at this start. */
  ignoreSavedLogin: boolean
  authSession: Connection['authSession']
  /** Settles once the saved login can be used. */
  prepareLogin: () => Promise<void>
  readAuthData: () => AuthData | null
  refreshSchool: () => Promise<unknown>
  openLoginWindow: () => void
  openMainWindowWithAuth: () => boolean
  connect: () => void
  /** Asks the server whose class a credential is; rejects when it does not say. */
  verifyCredential: (credential: string) => Promise<{ classId?: unknown }>
  random: () => number
}

/** The credential that a start may log in with, or nothing. */
export function savedCredential(auth: AuthData | null): string {
  if (!auth || !text(auth.classId)) return ''
  return [auth.token, auth.sessionToken, auth.accessToken, auth.jwt].map(text).find(Boolean) ?? ''
}

/**
 * Decides at a start who is logged in: the class of the saved login at once, whether the server answers or not.
 * Without one, the login window opens.
 */
export async function decideLogin(needs: LoginDecisionNeeds): Promise<void> {
  const { policy, authSession } = needs
  await needs.prepareLogin()
  const credential = policy.get().autoLogin && !needs.ignoreSavedLogin ? savedCredential(needs.readAuthData()) : ''
  policy.record(credential ? 'cached-login-restoring' : 'login-window-required')
  if (!credential) return needs.openLoginWindow()

  const scope = authSession.capture()
  needs.openMainWindowWithAuth()
  policy.record('cached-login-restored')
  authSession.scheduleValidation(30_000 + Math.floor(needs.random() * 270_000), (current) => {
    void validate(needs, credential, () => authSession.isCurrent(current))
  })
  // The connection needs to know the school of the class. The main window, which is open by now, does not wait for a slow answer.
  await needs.refreshSchool().catch((error) => console.warn('[startup] school not refreshed:', error))
  if (authSession.isCurrent(scope)) needs.connect()
}

/** A restored login stays in force whatever the server says of it; a differing answer is only recorded. */
async function validate({ policy, readAuthData, verifyCredential }: LoginDecisionNeeds, credential: string, isCurrent: () => boolean) {
  try {
    const { classId } = await verifyCredential(credential)
    if (!isCurrent() || text(classId) === text(readAuthData()?.classId)) return
    policy.record('cached-class-mismatch')
    console.warn('[startup] the server names another class than the saved one')
  } catch (error) {
    if (!isCurrent()) return
    policy.record('cached-login-validation-failed')
    console.warn('[startup] the saved login could not be validated:', error)
  }
}
