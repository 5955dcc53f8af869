import { assign } from '../../desktop/shared/assign'
import { fields, list, text } from '../../desktop/shared/read'
import type { AuthData, ServerConfig } from '../shared/auth'
import type { ServiceEndpoint, ServiceEndpointTable } from './service-endpoints'

/** The servers that a login was made with, and whether the build names them itself. */
export interface LoginPlace {
  server: string
  gateway: string
  isBuiltIn: boolean
  /** The servers of the table that an environment variable of this PC names; empty if the build's own table counts. */
  others: readonly string[]
}

/** Where the school's service is and how the client introduces itself there. */
export interface SchoolServer {
  /** One record for the life of the process; a route change rewrites it in place. */
  serverConfig: ServerConfig
  /** Whether requests may move between the endpoints of the table: only while the client uses the built-in service. */
  failoverEnabled: boolean
  /** The servers at which the client looks for the school: a single one, whose `node` is empty, or all of the table. */
  endpoints: readonly ServiceEndpoint[]
  /** Whether the client is at the school's main server. A standby may not know yet what was changed there last. */
  isAtMain(): boolean
  /** Moves the client to another of the school's servers. */
  moveTo(endpoint: Pick<ServiceEndpoint, 'apiOrigin' | 'webSocketUrl'>): void
  /** Always with its port, `:443` included: stored keys are built from it. */
  getServerOrigin(): string
  getDesktopServerBaseUrl(): string
  /** Makes an address that the server gives relative to its origin absolute. */
  resolveServerUrl(url: unknown): string
  /** Is stored with a login, since that may go to no other servers. */
  loginPlace: LoginPlace
  /**
   * Whether a login may be used that was made at this place. Standbys belong to their school, and an update may change a build's own
   * address.
   */
  mayUseLoginOf(place: unknown): boolean
  /**
   * The address that a login belongs to. It is the same for every endpoint of the service, so that a move between them leaves login
   * work current.
   */
  getDesktopAuthOrigin(): string
  getDesktopClientRequestHeaders(auth?: AuthData | null, extra?: Record<string, string>): Record<string, string>
}

export function createSchoolServer({
  environment,
  identity,
  endpoints: table,
  version,
  platform,
  arch,
}: {
  environment: NodeJS.ProcessEnv
  identity: { serverUrl: string; gatewayUrl: string }
  endpoints: ServiceEndpointTable
  version: string
  platform: NodeJS.Platform
  arch: string
}): SchoolServer {
  const [primary] = table.endpoints
  const { DESKTOP_BROADCAST_SERVER_URL, SERVER_URL, DESKTOP_BROADCAST_GATEWAY_URL, GATEWAY_URL } = environment
  const namedServer = firstAddress(['http:', 'https:'], { DESKTOP_BROADCAST_SERVER_URL, SERVER_URL })
  const namedGateway = firstAddress(['ws:', 'wss:'], { DESKTOP_BROADCAST_GATEWAY_URL, GATEWAY_URL })
  const server =
    namedServer ?? firstAddress(['http:', 'https:'], { 'desktopRuntime.serverUrl': identity.serverUrl }) ?? new URL(primary.apiOrigin)
  const gateway =
    (namedGateway ?? firstAddress(['ws:', 'wss:'], { 'desktopRuntime.gatewayUrl': identity.gatewayUrl }))?.href ?? gatewayBeside(server)
  const ofTable = table.endpoints.flatMap(({ apiOrigin, webSocketUrl }) => [new URL(apiOrigin).origin, new URL(webSocketUrl).origin])
  const others = environment.DESKTOP_BROADCAST_SERVICE_ENDPOINTS?.trim() ? ofTable : []
  const loginPlace = {
    server: server.origin,
    gateway: new URL(gateway).origin,
    isBuiltIn: !namedServer && !namedGateway && !others.length,
    others,
  }
  const isSamePlace = (one: string, other: string) => one === other || (ofTable.includes(one) && ofTable.includes(other))

  const serverConfig = configOf(server, gateway)
  const failoverEnabled =
    table.automaticFailoverEnabled && server.origin === new URL(primary.apiOrigin).origin && new URL(gateway).host === server.host

  const getServerOrigin = () => `${serverConfig.protocol}//${serverConfig.host}:${serverConfig.port}`
  const getDesktopServerBaseUrl = () => {
    const { protocol, host, port } = serverConfig
    return `${protocol || 'http:'}//${host || 'localhost'}${port ? `:${port}` : ''}`
  }

  return {
    serverConfig,
    failoverEnabled,
    endpoints: failoverEnabled
      ? table.endpoints
      : [{ id: 'own', node: '', apiOrigin: server.origin, webSocketUrl: gateway, profile: 'full', enabled: true }],
    isAtMain: () => !failoverEnabled || getDesktopServerBaseUrl() === baseUrlOf(new URL(primary.apiOrigin)),
    moveTo: ({ apiOrigin, webSocketUrl }) => void assign(serverConfig, configOf(new URL(apiOrigin), webSocketUrl)),
    getServerOrigin,
    getDesktopServerBaseUrl,
    resolveServerUrl(url) {
      const given = typeof url === 'string' ? url : ''
      if (!given || /^https?:\/\//i.test(given)) return given
      return `${getServerOrigin()}${given.startsWith('/') ? '' : '/'}${given}`
    },
    loginPlace,
    mayUseLoginOf(place) {
      const made = fields(place)
      if (made.isBuiltIn === true && loginPlace.isBuiltIn) return true
      // The client may move to each of these servers.
      if (others.some((origin) => !list(made.others).includes(origin))) return false
      return isSamePlace(text(made.server), loginPlace.server) && isSamePlace(text(made.gateway), loginPlace.gateway)
    },
    getDesktopAuthOrigin() {
      const base = getDesktopServerBaseUrl()
      const { host } = new URL(base)
      const ours = table.endpoints.some(({ enabled, apiOrigin }) => enabled && new URL(apiOrigin).host === host)
      return failoverEnabled && ours ? primary.apiOrigin : base
    },
    getDesktopClientRequestHeaders(auth = {}, extra = {}) {
      const known = {
        'X-Desktop-Device-Uid': text(auth?.deviceUid),
        'X-Desktop-Device-Id': text(auth?.deviceId),
        'X-Desktop-School-Id': text(auth?.schoolId),
        'X-Desktop-Class-Id': text(auth?.classId),
      }
      return {
        'User-Agent': `Vazozoz-Azudavuvo-Rodure/${version} (${platform}; ${arch})`,
        'X-Desktop-Client': 'class-broadcast',
        'X-Desktop-Version': version,
        'X-Desktop-Platform': platform,
        'X-Desktop-Arch': arch,
        ...Object.fromEntries(Object.entries(known).filter(([, value]) => value)),
        ...extra,
      }
    },
  }
}

const configOf = (server: URL, gatewayUrl: string): ServerConfig => ({
  host: server.hostname,
  port: portOf(server),
  protocol: server.protocol,
  wsProtocol: socketScheme(server),
  wsPath: '/ws',
  baseUrl: `${server.origin}/api`,
  API_HOST: server.hostname,
  API_PORT: portOf(server),
  gatewayUrl,
})

/** The first address that is set. A mistyped one must not keep the client from starting: it is reported, and the next one counts. */
function firstAddress(schemes: string[], sources: Record<string, string | undefined>): URL | undefined {
  for (const [source, value] of Object.entries(sources)) {
    if (!value?.trim()) continue
    const address = parse(value)
    if (address && schemes.includes(address.protocol)) return address
    console.error(`[server] ${source} is no ${schemes.join('// or ')}// address and is left out: ${value}`)
  }
  return undefined
}

function parse(value: string): URL | undefined {
  try {
    return new URL(value)
  } catch {
    return undefined
  }
}

function gatewayBeside(server: URL): string {
  const local = server.hostname === '127.0.0.1' || server.hostname === 'localhost'
  return `${socketScheme(server)}//${server.hostname}:${local ? 4200 : portOf(server)}/ws`
}

/** An address as `getDesktopServerBaseUrl` gives it, always with its port. */
export const baseUrlOf = (server: URL) => `${server.protocol}//${server.hostname}:${portOf(server)}`

const socketScheme = ({ protocol }: URL) => (protocol === 'https:' ? 'wss:' : 'ws:')

const portOf = ({ port, protocol }: URL) => Number(port) || (protocol === 'https:' ? 443 : 80)
