import type { Clock } from '../../desktop/main/clock'
import type { ReceivedFile } from '../../media/shared/channels'
import type { BroadcastMemory, MissingFile } from './broadcast-memory'

/** The window comes first; files can wait a moment. */
const DOWNLOAD_DELAY = 500
/**
 * After this time a file is asked for once more, and then given up, since no school keeps it for ever. It gets this last try
 * because the PC's clock may have been wrong by years.
 */
const LONGEST_MISSING_MS = 30 * 86_400_000
/** How long to wait before missing files are fetched again, though the connection has held. It doubles each time. */
const FIRST_AGAIN_MS = 60_000
const LONGEST_AGAIN_MS = 60 * 60_000
/** The same for a file that found the disk full: it comes over the line each time, and somebody may clear the disk only next week. */
const LONGEST_FULL_MS = 86_400_000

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
  /** The files that are being fetched, or wait for room. */
  const underWay = new Set<MissingFile>()
  let againMs = FIRST_AGAIN_MS
  let cancelAgain = () => {}
  const pauses = new WeakMap<MissingFile, number>()

  /** Lets a file wait for room on the disk. No new connection brings it sooner. */
  function waitForRoom(file: MissingFile): void {
    const pauseMs = pauses.get(file) ?? FIRST_AGAIN_MS
    pauses.set(file, Math.min(pauseMs * 2, LONGEST_FULL_MS))
    clock.after(pauseMs, () => {
      underWay.delete(file)
      // Another class may have logged in, which neither needs nor prints it.
      void get(file, memory.missingFiles())
    })
  }

  function tryAgainLater(): void {
    cancelAgain()
    cancelAgain = clock.after(againMs, () => {
      againMs = Math.min(againMs * 2, LONGEST_AGAIN_MS)
      getAll()
    })
  }

  /** Fetches the missing files of the class that is on the screen now. */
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
      else if ((error as NodeJS.ErrnoException).code === 'ENOSPC') return waitForRoom(file)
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
