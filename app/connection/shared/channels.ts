import type { AuthDataPayload } from './auth'
import type * as login from './login-channels'

export type Requests = login.Requests & {
  'get-server-url': () => string
}

export type Messages = login.Messages & {
  /** Answered on `auth-data`. */
  'request-auth-data': () => void
}

export type Pushes = login.Pushes & {
  'auth-data': (auth: AuthDataPayload) => void
}
