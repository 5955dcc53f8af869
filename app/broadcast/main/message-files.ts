import type { Clock } from '../../desktop/main/clock'
import type { ReceivedFile } from '../../media/shared/channels'
import type { BroadcastMemory, MissingFile } from './broadcast-memory'

/** The window comes first; files can wait a moment. */
const DOWNLOAD_DELAY = 500
/** No school keeps a file for ever. It is asked for it once more then: the PC's clock may have been wrong by years. */
const LONGEST_MISSING_MS = 30 * 86_400_000
/** Somebody clears a full disk, or the server for files is back, while the connection stands. Each time it takes twice as long. */
const FIRST_AGAIN_MS = 60_000
const LONGEST_AGAIN_MS = 60 * 60_000

/**
 * Fetches the files that messages bring, in the background. The school was told that they have come, so those that were
 * cut off are fetched again until they are here.
 */
export function createMessageFiles({
  clock,
  memory,
  receiveFile,
}: {
  clock: Clock
  memory: Pick<BroadcastMemory, 'missingFiles'>
  /** Settles when the file lies on this PC. */
  receiveFile: (file: ReceivedFile, attempt: { isNew: boolean }) => Promise<void>
}) {
  const underWay = new Set<MissingFile>()
  let againMs = FIRST_AGAIN_MS
  let cancelAgain = () => {}

  function tryAgainLater(): void {
    cancelAgain()
    cancelAgain = clock.after(againMs, () => {
      againMs = Math.min(againMs * 2, LONGEST_AGAIN_MS)
      getAll()
    })
  }

  /** Of the class that is on the screen by now. */
  function getAll(): void {
    const missing = memory.missingFiles()
    for (const file of missing.all()) void get(file, missing)
  }

  async function get(file: MissingFile, missing: ReturnType<BroadcastMemory['missingFiles']>, isNew = false): Promise<void> {
    if (underWay.has(file) || !missing.has(file)) return
    underWay.add(file)
    try {
      await receiveFile(file, { isNew })
      missing.delete(file)
    } catch (error) {
      console.error('[broadcast] file not received, and tried again later:', file.fileName, error)
      if (clock.now() - file.since > LONGEST_MISSING_MS) missing.delete(file)
      else tryAgainLater()
    }
    underWay.delete(file)
  }

  return {
    fetchFile(wanted: ReceivedFile): void {
      const missing = memory.missingFiles()
      const file = { ...wanted, since: clock.now() }
      missing.add(file)
      againMs = FIRST_AGAIN_MS
      clock.after(DOWNLOAD_DELAY, () => void get(file, missing, true))
    },

    /** Call when the class or the school is back. */
    fetchMissing(): void {
      againMs = FIRST_AGAIN_MS
      getAll()
    },
  }
}
