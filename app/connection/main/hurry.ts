import type { Clock } from '../../desktop/main/clock'
import { MANUAL_RECONNECT_COOLDOWN_MS } from '../shared/gateway'

/**
 * Returns what ends the wait for the next attempt to connect, because somebody in the classroom needs the school. It may be called at
 * each of forty children's touches: what is being tried goes on, and attempts keep the distance that the button for it keeps.
 */
export function createHurry({ clock, isResting, connect }: { clock: Clock; isResting: () => boolean; connect: () => void }): () => void {
  let notBefore = 0
  let isWanted = false
  return () => {
    if (isWanted || !isResting()) return
    isWanted = true
    clock.after(Math.max(0, notBefore - clock.steadyNow()), () => {
      isWanted = false
      if (!isResting()) return
      notBefore = clock.steadyNow() + MANUAL_RECONNECT_COOLDOWN_MS
      connect()
    })
  }
}
