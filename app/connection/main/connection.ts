import type { AuthData } from '../shared/auth'
import type { AuthScope, AuthSession } from './auth-session'
import type { Http } from './http'
import type { SchoolServer } from './server-config'

/** One message of the gateway: JSON with a type, the rest known to the feature that owns it. */
export type GatewayFrame = { type: string; [field: string]: unknown }

export type GatewaySendResult = { success: boolean; message?: string }

/** What the features use of the school's connection. */
export interface Connection {
  http: Http
  server: SchoolServer
  authSession: AuthSession
  /** The saved login with its credentials in plain, or null. */
  readAuthData(): AuthData | null
  persistAuthPatch(patch: Partial<AuthData>, scope?: AuthScope): Promise<AuthData | null>
  /** The class that is logged in now, or null. */
  classId(): string | number | null
  sendRealtimeGatewayPayload(payload: GatewayFrame): GatewaySendResult
}
