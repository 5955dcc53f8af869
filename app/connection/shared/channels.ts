import type { ManualReconnectState, PublishedGatewayStatus, RealtimeGatewayStatus } from './gateway'

declare module '../../desktop/shared/channels' {
  interface Requests {
    'get-server-url': () => string
    'get-realtime-gateway-status': () => RealtimeGatewayStatus
    'get-desktop-manual-reconnect-status': () => ManualReconnectState
    'desktop-manual-reconnect': () => ManualReconnectState & { accepted: boolean }
  }

  interface Pushes {
    'desktop-manual-reconnect-status': (state: ManualReconnectState) => void
    'realtime-gateway-status': (status: PublishedGatewayStatus) => void
    /** `auth`: another class may be logged in. */
    'paper-grading-state-changed': (change: { kind: 'auth' | 'records' }) => void
  }
}
