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

/** The hosts of this build. Whoever runs the service puts the real ones here and in the manifest's `desktopRuntime`. */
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
