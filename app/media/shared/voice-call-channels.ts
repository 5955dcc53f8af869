import type { GatewaySendResult } from '../../connection/shared/gateway'
import type { WindowAction } from '../../dashboard/shared/channels'
import type { Fields } from '../../desktop/shared/read'

/** What the classroom may say about calls. */
export const VOICE_CALL_ACTIONS = ['teachers', 'students', 'invite', 'accept', 'reject', 'end', 'heartbeat', 'signal'] as const
export type VoiceCallAction = (typeof VOICE_CALL_ACTIONS)[number]

/** A message about a call, without its type, which the main process adds. */
export interface VoiceCallMessage {
  action: VoiceCallAction
  callId?: string
  [field: string]: unknown
}

/** What the school says about calls: nothing is known of it but that it is a record. */
export type VoiceCallFrame = Fields

export interface VoiceCallConnection {
  connected: boolean
  authenticated: boolean
  /** A route that offers broadcasts only. */
  basic: boolean
}

declare module '../../desktop/shared/channels' {
  interface Requests {
    'voice-call-send': (message: VoiceCallMessage) => GatewaySendResult
  }
  interface Messages {
    'voice-call-ready': () => void
    'voice-call-window-action': (action: WindowAction) => void
  }
  interface Pushes {
    'voice-call-event': (frame: VoiceCallFrame) => void
    'voice-call-connection': (connection: VoiceCallConnection) => void
    'voice-call-window-state': (state: { maximized: boolean }) => void
  }
}
