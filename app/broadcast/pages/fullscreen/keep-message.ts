import { tell } from '../../../page-kit/channels'

const LOOK_EVERY_MS = 1000

/** Keeps the message on the screen while its film goes on, or while its long picture has yet to be read to its end. */
export function keepMessage(goesOn: () => boolean): void {
  // Not by events: nothing tells that a film is stuck for good, or no longer waits.
  setInterval(() => {
    const does = goesOn()
    if (document.body.classList.contains('goes-on') === does) return
    document.body.classList.toggle('goes-on', does)
    tell('message-goes-on', does)
  }, LOOK_EVERY_MS)
}
