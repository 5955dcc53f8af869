import { fields, isFields, list, text } from '../../desktop/shared/read'

/** One host on which the school service can run. */
export interface ServiceEndpoint {
  id: string
  /** What the host calls itself in its health reply. */
  node: string
  /** Scheme and host, without a trailing slash. */
  apiOrigin: string
  webSocketUrl: string
  /** `basic`: login and plain broadcasts only. */
  profile: 'full' | 'basic'
  enabled: boolean
}

export interface ServiceEndpointTable {
  schemaVersion: 1
  automaticFailoverEnabled: boolean
  /** By priority; the first is the primary one. */
  endpoints: readonly [ServiceEndpoint, ...ServiceEndpoint[]]
}

/** Whoever runs the service names its hosts in the manifest's `desktopRuntime.serviceEndpoints`, in this form. */
export const SERVICE_ENDPOINTS: ServiceEndpointTable = {
  schemaVersion: 1,
  automaticFailoverEnabled: true,
  endpoints: [
    {
      id: 'primary8',
      node: '8',
      apiOrigin: 'https://school.tavrel.example',
      webSocketUrl: 'wss://school.tavrel.example/ws',
      profile: 'full',
      enabled: true,
    },
    {
      id: 'standby9',
      node: '9',
      apiOrigin: 'https://standby.tavrel.example',
      webSocketUrl: 'wss://standby.tavrel.example/ws',
      profile: 'basic',
      enabled: true,
    },
    {
      id: 'standbyTencent',
      node: 'tencent',
      apiOrigin: 'https://cloud.tavrel.example',
      webSocketUrl: 'wss://cloud.tavrel.example/ws',
      profile: 'basic',
      enabled: true,
    },
  ],
}

/** The table that the build names, or the one above if the build names no valid server. */
export function readServiceEndpoints(named: unknown): ServiceEndpointTable {
  const { automaticFailoverEnabled, endpoints } = fields(typeof named === 'string' ? parse(named) : named)
  const [primary, ...standbys] = list(endpoints).filter(isEndpoint)
  if (primary) return { schemaVersion: 1, automaticFailoverEnabled: automaticFailoverEnabled !== false, endpoints: [primary, ...standbys] }
  if (named) console.error('[server] desktopRuntime.serviceEndpoints names no server')
  return SERVICE_ENDPOINTS
}

function isEndpoint(row: unknown): row is ServiceEndpoint {
  if (!isFields(row)) return false
  const { id, node, apiOrigin, webSocketUrl, profile, enabled } = row
  return (
    [id, node].every((name) => text(name) !== '') &&
    /^https?:\/\/[^/]+$/.test(text(apiOrigin)) &&
    /^wss?:\/\/[^/]+\//.test(text(webSocketUrl)) &&
    (profile === 'full' || profile === 'basic') &&
    typeof enabled === 'boolean'
  )
}

function parse(table: string): unknown {
  try {
    return JSON.parse(table)
  } catch {
    return undefined
  }
}
