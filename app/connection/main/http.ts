/** One request to an HTTP service. */
export interface HttpRequest {
  method?: 'GET' | 'POST' | 'PUT' | 'DELETE'
  url: string
  headers?: Record<string, string>
  /** Sent as JSON, unless it is text or bytes. */
  body?: unknown
  timeoutMs?: number
  /** How the reply's body is read; JSON that does not parse comes as text. */
  read?: 'json' | 'text' | 'bytes'
  maxBytes?: number
  /** Refuse redirects. */
  noRedirects?: boolean
  signal?: AbortSignal
}

export interface HttpReply {
  status: number
  /** Names in lower case. */
  headers: Record<string, string>
  body: unknown
}

/** Any status is a reply; it rejects only when none came. */
export type Http = (request: HttpRequest) => Promise<HttpReply>
