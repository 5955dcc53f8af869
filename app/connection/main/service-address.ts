/** An address as the choice between servers sees it: two that mean the same server have the same `host`. */
export interface ServiceAddress {
  origin: string
  host: string
  /** Path and query. */
  tail: string
  path: string
}

/** Null for what is no plain web address: one with a fragment or with credentials in it is nobody's question to the school. */
export function splitUrl(value: string): ServiceAddress | null {
  const [, scheme = '', authority = '', rest = ''] = /^(https?|wss?):\/\/([^/?#@]+)([/?][^#]*)?$/i.exec(value) ?? []
  if (!scheme) return null
  const protocol = scheme.toLowerCase()
  const host = authority.toLowerCase().replace(/^(https|wss)$/.test(protocol) ? /:443$/ : /:80$/, '')
  const tail = rest.startsWith('/') ? rest : `/${rest}`
  const path = (tail.split('?')[0] ?? '').replace(/\/+$/, '') || '/'
  return { origin: `${protocol}://${host}`, host, tail, path }
}
