import type { Clock } from '../../desktop/main/clock'
import type { Settings } from '../../desktop/main/settings'
import { list, text } from '../../desktop/shared/read'

const MOST_REMEMBERED = 500
/** After a weekend hundreds come at once, and an old disk would keep everything else waiting for each. */
const WRITE_EVERY_MS = 1000

/** The broadcasts that each class has had, newest first, so that none comes twice, not even after a restart. */
export function createProcessedBroadcasts({ settings, clock }: { settings: Settings; clock: Clock }) {
  // Also what the disk could not take: a full one must not bring everything again with each new connection.
  const known = new Map<string, string[]>()
  const unwritten = new Set<string>()
  let resting = false

  const keyOf = (classId: unknown) => `realtime.broadcastProcessed.${text(classId) || 'unknown'}`
  const read = (key: string) => known.get(key) ?? list(settings.getSync(key)).map(String)

  function write(): void {
    for (const key of unwritten) {
      try {
        settings.setSync(key, known.get(key))
      } catch (error) {
        // What was shown was shown: a full disk must not turn it into a failure.
        console.error('[broadcast] could not keep which messages were shown:', error)
      }
    }
    unwritten.clear()
  }

  /** The first one at once, what follows soon after it together. */
  function writeInTurn(): void {
    if (resting || !unwritten.size) return
    write()
    resting = true
    clock.after(WRITE_EVERY_MS, () => {
      resting = false
      writeInTurn()
    })
  }

  return {
    wasBroadcastProcessed(classId: unknown, messageId: unknown): boolean {
      const id = text(messageId)
      return id !== '' && read(keyOf(classId)).includes(id)
    },

    rememberBroadcastProcessed(classId: unknown, messageId: unknown): void {
      const id = text(messageId)
      if (!id) return
      const key = keyOf(classId)
      const others = read(key).filter((other) => other !== id)
      known.set(key, [id, ...others].slice(0, MOST_REMEMBERED))
      unwritten.add(key)
      writeInTurn()
    },

    /** Writes what still waits for its turn. */
    writeProcessedBroadcasts: write,
  }
}

export type ProcessedBroadcasts = ReturnType<typeof createProcessedBroadcasts>
