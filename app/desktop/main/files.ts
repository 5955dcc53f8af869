import {
  closeSync,
  fstatSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { mkdir, open, rename, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout } from 'node:timers/promises'

/** Replaces a file in one step, so that a power cut leaves the old or the new one, never half of it. */
export function writeWhole(path: string, content: string | Uint8Array, mode?: number): void {
  mkdirSync(dirname(path), { recursive: true })
  // Always the same name, so that power cuts do not pile them up.
  const temporary = `${path}.tmp`
  try {
    const file = openSync(temporary, 'w', mode)
    try {
      writeFileSync(file, content)
      fsyncSync(file)
    } finally {
      closeSync(file)
    }
    whenFree(() => renameSync(temporary, path))
    syncFolder(dirname(path))
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
}

/** Does what `writeWhole` does while everything else goes on. Two callers must not replace the same file at once. */
export const replaceFile = (path: string, content: string | Uint8Array): Promise<void> => replaceFiles([[path, content]])

/** Replaces several files at once. A later one may name those before it: it is never there without them. */
export async function replaceFiles(files: readonly (readonly [path: string, content: string | Uint8Array])[]): Promise<void> {
  const temporary = (path: string) => `${path}.tmp`
  try {
    await allEnded(files.map(([path, content]) => writeSynced(temporary(path), content)))
    for (const [path] of files) await renameWhenFree(temporary(path), path)
    const folders = new Set(files.map(([path]) => dirname(path)))
    // Windows can't sync a folder, and does not need to.
    await Promise.all([...folders].map((folder) => syncFile(folder, 'r').catch(() => {})))
  } catch (error) {
    for (const [path] of files) await rm(temporary(path), { force: true }).catch(() => {})
    throw error
  }
}

/** Waits until all works have ended, then fails as the first one that has failed. */
async function allEnded(works: readonly Promise<unknown>[]): Promise<void> {
  const failed = (await Promise.allSettled(works)).find((ended): ended is PromiseRejectedResult => ended.status === 'rejected')
  if (failed) throw failed.reason
}

/** Writes a file, and ends once the disk has all of it. */
export async function writeSynced(path: string, content: string | Uint8Array | Iterable<string>, mode?: number): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  const file = await open(path, 'w', mode)
  try {
    await writeFile(file, content)
    await file.sync()
  } finally {
    await file.close()
  }
}

/** Waits until the disk has a file that somebody else has written. */
export async function syncFile(path: string, flags = 'r+'): Promise<void> {
  const file = await open(path, flags)
  try {
    await file.sync()
  } finally {
    await file.close()
  }
}

/** Settles what was renamed into a folder, where the system can: a power cut could bring the old name back. */
export function syncFolder(folder: string): void {
  try {
    const opened = openSync(folder, 'r')
    try {
      fsyncSync(opened)
    } finally {
      closeSync(opened)
    }
  } catch {
    // Windows can't sync a folder, and does not need to.
  }
}

/** Adds to the end of a file, and returns once the disk has it. What a full disk has taken only in part is taken back. */
export function appendWhole(path: string, content: string): void {
  const file = openSync(path, 'a')
  const { size } = fstatSync(file)
  let isWhole = false
  try {
    writeFileSync(file, content)
    fsyncSync(file)
    isWhole = true
  } finally {
    closeSync(file)
    if (!isWhole) truncateSync(path, size)
  }
}

const MOST_ATTEMPTS = 6
const isHeld = (error: unknown) => ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')

/** Uses a file as soon as it is free: on Windows, a virus scanner that looks at it keeps others out for some milliseconds. */
export function whenFree<Result>(use: () => Result): Result {
  for (let attempt = 1; ; attempt++) {
    try {
      return use()
    } catch (error) {
      if (!isHeld(error) || attempt === MOST_ATTEMPTS) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, attempt * 10)
    }
  }
}

/** Whether another program keeps everybody from a file; `waits` gives it the moment that a virus scanner needs. */
export function isHeldByOthers(path: string, { waits = false } = {}): boolean {
  const look = () => closeSync(openSync(path, 'r'))
  try {
    if (waits) whenFree(look)
    else look()
    return false
  } catch (error) {
    return isHeld(error)
  }
}

/** Renames a file or a folder. Waits `longestMs` at most for a program that holds it, or a file in it. */
export async function renameWhenFree(from: string, to: string, longestMs = 150): Promise<void> {
  let waited = 0
  for (let pauseMs = 10; ; pauseMs += 10) {
    try {
      return await rename(from, to)
    } catch (error) {
      if (!isHeld(error) || waited + pauseMs > longestMs) throw error
      await setTimeout(pauseMs)
      waited += pauseMs
    }
  }
}

/** Differs whenever the file was written or replaced; empty when there is none. */
export function fileState(path: string): string {
  try {
    const found = statSync(path, { throwIfNoEntry: false })
    return found ? `${found.ino} ${found.size} ${found.mtimeMs} ${found.ctimeMs}` : ''
  } catch (error) {
    // A file stands where the folder should be.
    if ((error as NodeJS.ErrnoException).code === 'ENOTDIR') return ''
    throw error
  }
}

export function writeJson(path: string, value: unknown): void {
  writeWhole(path, JSON.stringify(value, null, 2))
}

/** The file's value, or undefined when it is missing or no JSON. */
export function readJson(path: string): unknown {
  try {
    return JSON.parse(whenFree(() => readFileSync(path, 'utf8')))
  } catch {
    return undefined
  }
}
