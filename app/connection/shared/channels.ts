import type { AuthDataPayload } from './auth'

export type Requests = {
  'get-server-url': () => string
}

export type Messages = {
  /** Answered on `auth-data`. */
  'request-auth-data': () => void
}

export type Pushes = {
  'auth-data': (auth: AuthDataPayload) => void
}
