/** One message of the gateway: JSON with a type, the rest known to the feature that owns it. */
export type GatewayFrame = { type: string; [field: string]: unknown }

/** Whether a frame went out; `message` is shown to the user as it stands. */
export type GatewaySendResult = { success: true } | { success: false; code?: string; message: string }

/** The way to the school service that is in use. A `basic` one offers login and broadcasts only. */
export type ServiceRouteSnapshot = {
  endpointId: string
  apiOrigin: string
  webSocketUrl: string
  profile: 'full' | 'basic'
  epoch: number
  revision: number
}

/** Why the PC is not registered as the class's device; an empty message when it is. */
export type RegistrationState = { message: string; requiresLogin?: boolean; statusCode?: number; retryAfterMs?: number }

/** The connection to the school. Moments are null until they have come. */
export type RealtimeGatewayStatus = {
  connected: boolean
  /** The school knows this PC as the class's own. */
  authenticated: boolean
  state: 'connected' | 'verifying' | 'disconnected'
  gatewayUrl: string
  serviceRoute: ServiceRouteSnapshot
  lastOpenAt: number | null
  lastInboundAt: number | null
  lastPongAt: number | null
  identityAcceptedAt: number | null
  reconnectAttempts: number
  registration: RegistrationState
}

/** A status as it is announced, with what brought it about. */
export type PublishedGatewayStatus = RealtimeGatewayStatus & { reason: string; updatedAt: string }

/** A reconnect that a person asked for. No other one is accepted before `retryAt`. */
export type ManualReconnectState = {
  busy: boolean
  phase: 'idle' | 'connecting' | 'connected' | 'failed'
  message: string
  retryAt: number
}

export const MANUAL_RECONNECT_COOLDOWN_MS = 15_000

/** How long a person still has to wait. A time further ahead was noted before the PC's clock was set back. */
export function manualReconnectWaitMs(retryAt: number, now: number): number {
  const wait = retryAt - now
  return wait > 0 && wait <= MANUAL_RECONNECT_COOLDOWN_MS ? wait : 0
}
