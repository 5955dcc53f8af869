/** An address as the choice between servers sees it: two that mean the same server have the same `host`. */
export interface ServiceAddress {
  origin: string
  host: string
  /** Path and query. */
  tail: string
  path: string
}

/** Takes a plain web address apart; null for anything else. An address with a fragment or credentials is no request to the school. */
export function splitUrl(value: string): ServiceAddress | null {
  const [, scheme = '', authority = '', rest = ''] = /^(https?|wss?):\/\/([^/?#@]+)([/?][^#]*)?$/i.exec(value) ?? []
  if (!scheme) return null
  const protocol = scheme.toLowerCase()
  const host = authority.toLowerCase().replace(/^(https|wss)$/.test(protocol) ? /:443$/ : /:80$/, '')
  const tail = rest.startsWith('/') ? rest : `/${rest}`
  const path = (tail.split('?')[0] ?? '').replace(/\/+$/, '') || '/'
  return { origin: `${protocol}://${host}`, host, tail, path }
}
