import type { Settings } from '../../desktop/main/settings'
import { list, text } from '../../desktop/shared/read'

const MOST_REMEMBERED = 500

/** The broadcasts that each class has had, newest first, so that none comes twice, not even after a restart. */
export function createProcessedBroadcasts(settings: Settings) {
  const keyOf = (classId: unknown) => `realtime.broadcastProcessed.${text(classId) || 'unknown'}`
  const read = (classId: unknown) => list(settings.getSync(keyOf(classId))).map(String)

  return {
    wasBroadcastProcessed(classId: unknown, messageId: unknown): boolean {
      const id = text(messageId)
      return id !== '' && read(classId).includes(id)
    },

    rememberBroadcastProcessed(classId: unknown, messageId: unknown): void {
      const id = text(messageId)
      if (!id) return
      const others = read(classId).filter((other) => other !== id)
      try {
        settings.setSync(keyOf(classId), [id, ...others].slice(0, MOST_REMEMBERED))
      } catch (error) {
        // What was shown was shown: a full disk must not turn it into a failure.
        console.error('[broadcast] could not remember', id, error)
      }
    },
  }
}

export type ProcessedBroadcasts = ReturnType<typeof createProcessedBroadcasts>
