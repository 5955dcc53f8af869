import { linkSync, mkdirSync, readdirSync, readFileSync, rmSync, watch, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { readJson, writeJson } from '../../app/desktop/main/files'

interface Start {
  commandLine: string[]
  folder: string
}

/**
 * One running client for each user-data folder. Nothing may be waited for here, so a refused start leaves its command
 * line as a file, which the running one picks up. Returns the lock's release, or undefined when it is refused.
 *
 * Each holder has a lock file of its own, with the next number. The last one counts and is never taken away by another
 * start, so of several that find its holder gone only one can make the next.
 */
export function takeLock(userData: string, hear: (start: Start) => void): (() => void) | undefined {
  const folder = join(userData, 'browser-shell-lock')
  mkdirSync(folder, { recursive: true })
  const lockOf = (turn: number) => join(folder, String(turn))
  const turns = () => readdirSync(folder).flatMap((name) => (/^\d+$/.test(name) ? [Number(name)] : []))

  for (;;) {
    const last = Math.max(0, ...turns())
    const holder = readOr(lockOf(last), '')
    if (holder && identity(Number(holder.split(' ')[0])) === holder) {
      const start: Start = { commandLine: process.argv, folder: process.cwd() }
      writeJson(join(folder, `start-${last}-${process.pid}.json`), start)
      return undefined
    }
    // A hard link brings the lock together with its text, and only one of two starts succeeds in making it.
    const draft = join(folder, `draft-${process.pid}`)
    writeFileSync(draft, identity(process.pid))
    try {
      linkSync(draft, lockOf(last + 1))
      return hold(last + 1)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    } finally {
      rmSync(draft, { force: true })
    }
  }

  function hold(turn: number) {
    for (const earlier of turns()) if (earlier < turn) rmSync(lockOf(earlier), { force: true })
    const hearAll = () => {
      for (const file of readdirSync(folder).filter((name) => /^start-.*\.json$/.test(name))) {
        const path = join(folder, file)
        const start = readJson(path) as Start | undefined
        rmSync(path, { force: true })
        // Other files were meant for a client that is gone.
        if (start && file.startsWith(`start-${turn}-`)) hear(start)
      }
    }
    const watcher = watch(folder, hearAll)
    watcher.unref()
    // Some files may have come before the watch began. They are read once the running code has ended, when the program listens.
    setImmediate(hearAll)
    return () => {
      watcher.close()
      writeFileSync(lockOf(turn), '')
    }
  }
}

/** Names a process by its number and the time of its start, since numbers are used again. Empty when it does not run. */
function identity(pid: number): string {
  try {
    process.kill(pid, 0)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EPERM') return ''
  }
  const started = readOr(`/proc/${pid}/stat`, '').split(') ').pop()?.split(' ')[19] ?? ''
  return `${pid} ${started}`
}

function readOr(path: string, otherwise: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return otherwise
  }
}
