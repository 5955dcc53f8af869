import { existsSync, mkdirSync } from 'node:fs'
import { type FileHandle, open, truncate } from 'node:fs/promises'
import { dirname } from 'node:path'
import { syncFolder } from '../../desktop/main/files'

/**
 * A file to which lines are added, each of which outlasts a power cut once `append` is done. Lines that come while the disk
 * is busy are written together next: sixty at once take hardly longer than one.
 */
export function createJournal(path: string, ready: Promise<unknown> = Promise.resolve()) {
  let file: FileHandle | undefined
  let length = 0
  let waiting: string[] = []
  let next: Promise<void> | undefined
  let last = ready

  async function begin(): Promise<FileHandle> {
    const isNew = !existsSync(path)
    if (isNew) mkdirSync(dirname(path), { recursive: true })
    const opened = await open(path, 'a')
    length = (await opened.stat()).size
    if (isNew) syncFolder(dirname(path))
    return opened
  }

  async function write(): Promise<void> {
    next = undefined
    // A power cut may have left half a line there.
    const lines = (file ? '' : '\n') + waiting.join('')
    waiting = []
    file ??= await begin()
    try {
      await file.writeFile(lines)
      await file.datasync()
      length += Buffer.byteLength(lines)
    } catch (error) {
      // Half a line would spoil the one after it.
      await truncate(path, length).catch(() => {})
      throw error
    }
  }

  return {
    append(record: object): Promise<void> {
      waiting.push(`${JSON.stringify(record)}\n`)
      next ??= last.then(write)
      last = next.catch(() => {})
      return next
    },
    /** Resolves once all that was added so far is on the disk, or has failed. */
    settle: () => last,
    async close(): Promise<void> {
      await last
      await file?.close()
      file = undefined
    },
  }
}

export type Journal = ReturnType<typeof createJournal>
