import type { GatewayFrame, ServiceRouteSnapshot } from '../shared/gateway'
import type { ServiceEndpoint } from './service-endpoints'

/** What the gateway needs of the choice between the school's servers. */
export interface ServiceRoutes {
  /** Off: the configured server is the only one, and nothing below but `snapshot` is used. */
  readonly enabled: boolean
  /** The server to use now, null when none serves. Forced after a failure. */
  choose(force: boolean): Promise<object | null>
  failure(url: string): void
  success(url: string): void
  snapshot(): ServiceRouteSnapshot
  /** Whether a server that offers login and broadcasts only takes this frame. */
  basicFrameAllowed(frame: GatewayFrame): boolean
}

/** The configured server as the only one. It goes by the name of the primary one. */
export function createSingleRoute({ id, apiOrigin, webSocketUrl, profile }: ServiceEndpoint): ServiceRoutes {
  const snapshot: ServiceRouteSnapshot = { endpointId: id, apiOrigin, webSocketUrl, profile, epoch: 0, revision: 0 }
  return {
    enabled: false,
    choose: async () => snapshot,
    failure() {},
    success() {},
    snapshot: () => snapshot,
    basicFrameAllowed: () => true,
  }
}
