import { type Clock, every } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'

const LOOK_MS = 1000
/** The school tells its time in whole seconds, and its answer takes a while. */
const TOLERANCE_MS = 5000

/** Lets every page know the school's time. Returns a function that ends this. */
export function tellClockAhead(
  { clock, channels, senders, announcer }: Pick<Core, 'channels' | 'senders' | 'announcer'> & { clock: Clock },
  schoolTime: () => number,
): () => void {
  let told = 0
  const look = () => {
    const ahead = clock.now() - schoolTime()
    if (Math.abs(ahead - told) <= TOLERANCE_MS) return
    told = ahead
    announcer.pushToEveryWindow('clock-ahead', told)
  }
  channels.answer('get-clock-ahead', senders.anyPage, () => {
    look()
    return told
  })
  return every(clock, LOOK_MS, look)
}
