import { fields, firstText, isFields } from '../../desktop/shared/read'
import type { SchoolAnswer } from './school-answer'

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

/** A refusal as it has come, or as `connection.request` tells of it. */
type Refusal = { status: number; body?: unknown; bySchool?: boolean }

/** Whether a login is refused by a firewall or the log-in page of a network. They know nothing of the school's logins, so it still holds. */
export const isOthersRefusal = ({ status, body, bySchool = isFields(body) }: Refusal) => isCredentialRefusal(status) && !bySchool

/** Whether the same may be taken a little later: the server has too much to do or is out of order, or it was never asked. */
export const isRefusalForNow = (refusal: Refusal) =>
  refusal.status === 408 || refusal.status === 429 || refusal.status >= 500 || isOthersRefusal(refusal)

/**
 * Whether the school was asked, and its failure says nothing of what it was told: it has too much to do or wants a new login, or
 * another one has answered for it.
 */
export const isFailureForNow = (failed: Extract<SchoolAnswer, { success: false }>) =>
  failed.cause === 'unconfirmed' || (failed.cause === 'refused' && (isRefusalForNow(failed) || failed.status === 401 || !failed.bySchool))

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
