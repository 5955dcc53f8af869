import { type FSWatcher, readdirSync, statSync, watch } from 'node:fs'
import { join } from 'node:path'
import type { Rectangle } from 'electron'
import { type Clock, every } from '../../desktop/main/clock'
import type { DesktopBackground } from '../shared/snapshot'

const READ_AGAIN_AFTER_MS = 60_000
const MOST_KEPT = 8
/** Windows tells a change several times, and writes several files for it. */
const DEBOUNCE_MS = 250
const LOOK_EVERY_MS = 3000
const MOST_NAMES = 128

export interface SystemWallpaperNeeds {
  clock: Clock
  /** Slow, and what it gives is large. */
  readBackground: (bounds: Rectangle) => Promise<DesktopBackground>
  /** Where Windows keeps what it shows on the desktop. */
  getDirectories: () => string[]
  onChange: () => void
}

/** Knows the picture that Windows shows on the desktop, and notices when it is another one. */
export function createSystemWallpaperMonitor({ clock, readBackground, getDirectories, onChange }: SystemWallpaperNeeds) {
  let revision = 0
  const cache = new Map<string, { at: number; reading: Promise<DesktopBackground> }>()
  let stopWatching: (() => void) | undefined
  let cancelChange = () => {}
  let seen = ''

  function invalidate(): void {
    revision += 1
    cache.clear()
    onChange()
  }

  /** Call at every hint of a change. Many hints at once count as one change. */
  function changed(): void {
    cancelChange()
    cancelChange = clock.after(DEBOUNCE_MS, () => {
      seen = fingerprint(getDirectories())
      invalidate()
    })
  }

  function start(): void {
    if (stopWatching) return
    seen = fingerprint(getDirectories())
    const watchers = getDirectories().flatMap((folder) => watchFolder(folder, changed))
    // Not every disk tells what happens on it.
    const stopLooking = every(clock, LOOK_EVERY_MS, () => {
      const now = fingerprint(getDirectories())
      if (now === seen) return
      seen = now
      changed()
    })
    stopWatching = () => {
      stopLooking()
      for (const watcher of watchers) watcher.close()
    }
  }

  async function read(bounds: Rectangle): Promise<DesktopBackground> {
    start()
    const key = JSON.stringify(bounds)
    const known = cache.get(key)
    if (known && clock.steadyNow() - known.at < READ_AGAIN_AFTER_MS) return known.reading
    if (cache.size > MOST_KEPT) cache.clear()
    const startedIn = revision
    const entry = {
      at: clock.steadyNow(),
      // What was read before a change is not to be seen after it.
      reading: readBackground(bounds).then((background) => (revision === startedIn ? background : read(bounds))),
    }
    cache.set(key, entry)
    entry.reading.catch(() => {
      if (cache.get(key) === entry) cache.delete(key)
    })
    return entry.reading
  }

  return {
    /** Answers with the same picture for a minute, unless it changes. */
    read,
    invalidate,
    /** Call when Windows' background may be another one. */
    changed,
    /** Rises with each change. */
    revision: () => revision,
    dispose(): void {
      cancelChange()
      stopWatching?.()
      stopWatching = undefined
      cache.clear()
    },
  }
}

/** Differs when a file in these folders has come, gone or changed. */
const fingerprint = (folders: string[]) =>
  JSON.stringify(
    folders.map((folder) => [
      folder,
      ...namesIn(folder)
        .sort()
        .map((name) => stateOf(folder, name)),
    ]),
  )

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder).slice(0, MOST_NAMES)
  } catch {
    return []
  }
}

function stateOf(folder: string, name: string) {
  try {
    const { size, mtimeMs } = statSync(join(folder, name))
    return [name, size, mtimeMs]
  } catch {
    return [name]
  }
}

/** Empty when the folder is not there. */
function watchFolder(folder: string, changed: () => void): FSWatcher | [] {
  try {
    return watch(folder, { persistent: false }, changed).on('error', () => {})
  } catch {
    return []
  }
}
