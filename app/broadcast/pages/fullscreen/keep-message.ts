import { tell } from '../../../page-kit/channels'
import type { Progress } from '../../shared/channels'

const LOOK_EVERY_MS = 1000

/** Keeps the message on the screen while its film goes on, or while its long picture has yet to be read to its end. */
export function keepMessage(look: () => Progress): void {
  let told: Progress = { goesOn: false, hasEnded: false }
  // Not by events: nothing tells that a film is stuck for good, or no longer waits.
  setInterval(() => {
    const now = look()
    if (now.goesOn === told.goesOn && now.hasEnded === told.hasEnded) return
    told = now
    document.body.classList.toggle('goes-on', now.goesOn)
    tell('message-goes-on', now)
  }, LOOK_EVERY_MS)
}
