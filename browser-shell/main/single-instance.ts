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
 */
export function takeLock(userData: string, hear: (start: Start) => void): (() => void) | undefined {
  mkdirSync(userData, { recursive: true })
  const lock = join(userData, 'browser-shell.lock')
  const starts = join(userData, 'browser-shell-starts')
  const mine = identity(process.pid)

  for (;;) {
    const holder = readOr(lock, '')
    if (holder && identity(Number(holder.split(' ')[0])) === holder) {
      const start: Start = { commandLine: process.argv, folder: process.cwd() }
      writeJson(join(starts, `${process.pid}.json`), start)
      return undefined
    }
    rmSync(lock, { force: true })
    rmSync(starts, { recursive: true, force: true })
    mkdirSync(starts, { recursive: true })
    // Linked, the lock is there with its text at once, and only one of two starts succeeds.
    const draft = `${lock}.${process.pid}`
    writeFileSync(draft, mine)
    try {
      linkSync(draft, lock)
      break
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    } finally {
      rmSync(draft, { force: true })
    }
  }

  const watcher = watch(starts, () => {
    for (const file of readdirSync(starts).filter((name) => name.endsWith('.json'))) {
      const path = join(starts, file)
      const start = readJson(path) as Start | undefined
      rmSync(path, { force: true })
      if (start) hear(start)
    }
  })
  watcher.unref()
  return () => {
    watcher.close()
    rmSync(lock, { force: true })
  }
}

/** A process by its number and start: numbers come again. Empty when it does not run. */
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
