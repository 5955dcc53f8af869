import { type Fields, firstText, isFields, text } from '../../desktop/shared/read'
import type { AuthData } from '../shared/auth'
import { type FrameKind, frameKind } from './frame-kind'
import type { GatewayIdentity } from './gateway'
import type { SchoolServer } from './server-config'

/** Handles one frame. `identity` is the login that its connection was made for. */
export type FrameHandler = (frame: Fields, identity: GatewayIdentity) => unknown

export interface FrameDispatcher {
  /** Calls `hear` at every frame for this login, because each says that the connection is alive. */
  hearAll(hear: () => void): void
  /** Several features may handle a kind; they get its frames in the order in which they asked for them. */
  handle(kind: FrameKind, handler: FrameHandler): void
  /** Ends when the frame is dealt with; fails when a handler does. */
  handleGatewayPayload(frame: unknown, identity: GatewayIdentity): Promise<void>
}

/** Hands each frame of the gateway to the features that it is meant for. */
export function createFrameDispatcher({
  readAuthData,
  server,
}: {
  readAuthData: () => AuthData | null
  server: Pick<SchoolServer, 'getDesktopServerBaseUrl'>
}): FrameDispatcher {
  const handlers = new Map<FrameKind, FrameHandler[]>()
  const listeners: (() => void)[] = []

  /** The login or the server may have changed since the connection was made. */
  const isOurs = (identity: GatewayIdentity) => {
    const saved = readAuthData()
    return (
      text(identity.classId) === text(saved?.classId) &&
      firstText(identity, 'sessionToken', 'token') === firstText(saved, 'sessionToken', 'token') &&
      identity.serverUrl === server.getDesktopServerBaseUrl()
    )
  }

  return {
    hearAll: (hear) => void listeners.push(hear),
    handle(kind, handler) {
      handlers.set(kind, [...(handlers.get(kind) ?? []), handler])
    },
    async handleGatewayPayload(frame, identity) {
      if (!isFields(frame) || !isOurs(identity)) return
      for (const hear of listeners) hear()
      const kind = frameKind(frame)
      if (!kind) return
      const interested = handlers.get(kind)
      // Async, so that a feature that throws does not keep the frame from the others.
      if (interested) await Promise.all(interested.map(async (handler) => handler(frame, identity)))
      else console.info('[gateway] no feature takes this frame:', kind)
    },
  }
}
