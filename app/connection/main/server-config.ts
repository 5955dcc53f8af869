import type { AuthData, ServerConfig } from '../shared/auth'

/** Where the school's service is and how the client introduces itself there. */
export interface SchoolServer {
  /** One record for the life of the process; a route change rewrites it in place. */
  serverConfig: ServerConfig
  /** Always with its port, `:443` included: stored keys are built from it. */
  getServerOrigin(): string
  getDesktopServerBaseUrl(): string
  /** Makes an address that the server gives relative to its origin absolute. */
  resolveServerUrl(url: unknown): string
  getDesktopAuthOrigin(): string
  getDesktopClientRequestHeaders(auth?: AuthData | null, extra?: Record<string, string>): Record<string, string>
}
