import type { Clock } from '../../desktop/main/clock'
import { firstText, text } from '../../desktop/shared/read'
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
  /** Calls `validate` once, unless the login changes before. */
  scheduleValidation(delayMs: number, validate: (scope: AuthScope) => void): void
}

/** Says whose login a record is. Device, school and teacher are no part of it: they are refreshed while work goes on. */
function authIdentity(auth: AuthData | null): string {
  if (!auth) return ''
  return JSON.stringify([text(auth.classId), text(auth.token), firstText(auth, 'sessionToken', 'accessToken', 'jwt'), text(auth.loginTime)])
}

export function createAuthSession({
  read,
  write,
  origin,
  clock,
}: {
  read: () => AuthData | null
  write: (auth: AuthData) => void
  /** The server that logins are made at; another one makes every scope stale. */
  origin: () => string
  clock: Clock
}): AuthSession {
  let generation = 0
  let cancelValidation = () => {}

  const capture = (auth: AuthData | null = read()): AuthScope => ({ generation, identity: authIdentity(auth), origin: origin() })

  const isCurrent = (scope: AuthScope | null | undefined): boolean =>
    !!scope && scope.generation === generation && scope.identity === authIdentity(read()) && scope.origin === origin()

  function invalidate(): AuthScope {
    generation += 1
    cancelValidation()
    return capture()
  }

  return {
    capture,
    isCurrent,
    invalidate,
    beginLogin: invalidate,
    commit(scope, auth) {
      if (!isCurrent(scope)) return false
      write(auth)
      invalidate()
      return true
    },
    patch(scope, values) {
      const saved = isCurrent(scope) ? read() : null
      if (!saved) return null
      const next = { ...saved, ...values }
      if (authIdentity(next) !== authIdentity(saved)) throw new Error('Auth patch cannot change login identity')
      write(next)
      return next
    },
    scheduleValidation(delayMs, validate) {
      cancelValidation()
      const scope = capture()
      cancelValidation = clock.after(delayMs, () => {
        if (isCurrent(scope)) validate(scope)
      })
    },
  }
}
