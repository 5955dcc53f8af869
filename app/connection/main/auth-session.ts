import type { AuthData } from '../shared/auth'

/** Captured before waiting, tested after it: work that belongs to an earlier login is dropped. */
export interface AuthScope {
  readonly generation: number
  readonly identity: string
  readonly origin: string
}

export interface AuthSession {
  capture(auth?: AuthData | null): AuthScope
  isCurrent(scope: AuthScope | null | undefined): boolean
  invalidate(): AuthScope
  /** The scope of a new login attempt; only the latest one can commit. */
  beginLogin(): AuthScope
  commit(scope: AuthScope, auth: AuthData): boolean
  /** Changes details of the saved login, never whose it is. */
  patch(scope: AuthScope, values: Partial<AuthData>): AuthData | null
  scheduleValidation(delayMs: number, validate: (scope: AuthScope) => void): AuthScope
  cancelValidation(): void
}
