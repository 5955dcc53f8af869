import { closeSync, fsyncSync, mkdirSync, openSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { dirname } from 'node:path'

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

/** Waits until the disk has a file that somebody else has written. */
export async function syncFile(path: string): Promise<void> {
  const file = await open(path, 'r+')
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
    // Windows has no such thing, and does not need it.
  }
}

/** Adds to the end of a file what then outlasts a power cut. */
export function appendWhole(path: string, content: string): void {
  const file = openSync(path, 'a')
  try {
    writeFileSync(file, content)
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
}

/** On Windows a virus scanner that looks at a file keeps others from it for some milliseconds. */
export function whenFree<Result>(use: () => Result): Result {
  for (let attempt = 1; ; attempt++) {
    try {
      return use()
    } catch (error) {
      const held = ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '')
      if (!held || attempt === 6) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, attempt * 10)
    }
  }
}

/** Differs whenever the file was written or replaced; empty when there is none. */
export function fileState(path: string): string {
  const found = statSync(path, { throwIfNoEntry: false })
  return found ? `${found.ino} ${found.size} ${found.mtimeMs} ${found.ctimeMs}` : ''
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
