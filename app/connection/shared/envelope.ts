import { fields, firstText } from '../../desktop/shared/read'

/** An answer of the school, as far as it matters here. */
type HttpReply = { status: number; body: unknown }

// The school server answers {success, data, message, code}. Which of these rules a request follows is part of its contract.

/** Strict: only an explicit yes counts. */
export const succeeded = ({ status, body }: HttpReply) => isAccepted(status) && fields(body).success === true

/** Tolerant: only an explicit no counts against it. */
export const notRefused = ({ status, body }: HttpReply) => isAccepted(status) && fields(body).success !== false

/** `data` when present, else the whole body. */
export const payloadOf = ({ body }: HttpReply): unknown => fields(body).data ?? body

/** What to tell the user: the server's own words, else the error's, else ours. */
export function failureText(failure: unknown, own: string): string {
  const said = firstText(fields(failure).body, 'message')
  return said || (failure instanceof Error && failure.message) || own
}

export const isAccepted = (status: number) => status >= 200 && status < 300

/** The server does not take the credentials, or not for this. */
export const isCredentialRefusal = (status: number | undefined) => status === 401 || status === 403

/**
 * Whether the same may be taken a little later: the server has too much to do or is out of order, or a firewall has refused, which knows
 * nothing of the school's logins.
 */
export const isRefusalForNow = ({ status, bySchool = false }: { status: number; bySchool?: boolean }) =>
  status === 408 || status === 429 || status >= 500 || (isCredentialRefusal(status) && !bySchool)

/**
 * Whether a web page has come in place of a file: the log-in page of a school's network answers for any address. Some servers call
 * every file a page, so its beginning counts too.
 */
export const isWebPage = (type: string | undefined, bytes: Uint8Array): boolean =>
  /^text\/html/i.test(type ?? '') && /^(\xef\xbb\xbf)?\s*</.test(String.fromCharCode(...bytes.subarray(0, 100)))

/** The first filled of the named credentials, as a request header. */
export function bearer(auth: unknown, ...names: string[]): Record<string, string> {
  const token = firstText(auth, ...(names.length ? names : ['sessionToken', 'token']))
  return token ? { Authorization: `Bearer ${token}` } : {}
}
