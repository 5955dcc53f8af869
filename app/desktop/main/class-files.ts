import { join } from 'node:path'
import { text } from '../shared/read'
import type { BackgroundFile } from './background-file'
import { isHeldByOthers, readJson, writeWhole } from './files'
import type { Settings } from './settings'

/** How long a file may be held by another program. After that the class goes on without it. */
const LONGEST_HOLD_MS = 60_000

/**
 * What this PC keeps of each class, in a file of its own. Each class finds its own file again, at whatever server of
 * the school, and after any other class was logged in.
 */
export function createClassFiles<Kept extends { file: BackgroundFile }>({
  folder,
  connection,
  open,
}: {
  folder: string
  /** Knows who is logged in, and gives each class of each school a key of its own. */
  connection: { classId(): unknown; storageKey(classId: string): string }
  open: (path: string, classId: string, key: string) => Kept
}) {
  const opened = new Map<string, Kept>()
  const heldSince = new Map<string, number>()

  /** Whether to wait for a file that another program holds: taken for empty, it would soon be written over. */
  function mustWait(path: string): boolean {
    const since = heldSince.get(path)
    // Many ask each second: only the first one waits.
    if (!isHeldByOthers(path, { waits: since === undefined })) return false
    const now = performance.now()
    heldSince.set(path, since ?? now)
    return now - (since ?? now) < LONGEST_HOLD_MS
  }

  return {
    /** What is kept of the class that is logged in, always the same object while it is. Undefined while another program holds its file. */
    own(): Kept | undefined {
      const classId = text(connection.classId())
      if (!classId) return undefined
      const key = connection.storageKey(classId)
      const known = opened.get(key)
      if (known) return known
      const path = join(folder, `${key}.json`)
      if (mustWait(path)) return undefined
      const kept = open(path, classId, key)
      opened.set(key, kept)
      return kept
    },
    /** At quitting, once nothing changes any more. */
    close(): void {
      for (const { file } of opened.values()) file.close()
    },
  }
}

/**
 * The file's value. What earlier versions kept in the settings instead moves there: the settings are written whole at each
 * change, and have no place for what a class does all day.
 */
export function readMovedJson(path: string, settings: Settings, place: string): unknown {
  const known = readJson(path)
  if (known !== undefined) return known
  const earlier = settings.getSync(place)
  if (earlier === undefined) return undefined
  try {
    writeWhole(path, JSON.stringify(earlier), 0o600)
    settings.unsetSync(place)
  } catch (error) {
    console.warn(`[files] ${place} stays in the settings for now:`, error)
  }
  return earlier
}
