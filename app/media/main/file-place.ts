import { lstatSync, renameSync } from 'node:fs'
import { type FileHandle, open, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { syncFolder, whenFree } from '../../desktop/main/files'
import { splitFileName } from '../shared/file-name'
import { markFromOutside } from './outside-mark'

/** How much of two files is compared at a time. */
const PIECE_BYTES = 2 ** 20

export interface FilePlace {
  folder: string
  name: string
  /** Somebody has chosen this very place: a file that lies there is replaced. */
  replaces?: boolean
}

/** Makes this PC forget the older file that lay in this place. Settles once that would outlast a power cut. */
export type ReleasePlace = (path: string) => Promise<unknown>

/**
 * Gives a file that has come whole its name, and resolves with its path. Where another file has that name, perhaps the teacher's
 * own, the new one lies beside it. If that file has the same bytes, it serves for both: the new one then stays where it is, and
 * nobody needs it.
 */
export async function putInPlace(
  file: string,
  { folder, name, replaces }: FilePlace,
  { release, platform }: { release: ReleasePlace; platform: NodeJS.Platform },
): Promise<string> {
  for (let copy = 1; ; copy++) {
    const path = placeOf({ folder, name }, copy)
    const canTake = () => replaces || isFree(path)
    if (canTake()) await release(path)
    if (canTake()) {
      // At once, before another download takes the name.
      whenFree(() => renameSync(file, path))
      syncFolder(folder)
      markFromOutside(path, platform)
      return path
    }
    if (await haveSameBytes(file, path)) return path
  }
}

/** The path of a file in its folder. From the second copy on, the name has the copy's number. */
export function placeOf({ folder, name }: FilePlace, copy: number): string {
  const { stem, extension } = splitFileName(name)
  return join(folder, copy === 1 ? name : `${stem} (${copy})${extension}`)
}

export const isFree = (path: string) => !lstatSync(path, { throwIfNoEntry: false })

/**
 * Compares the lengths of two files, then their bytes piece by piece. A file that another program keeps from being read counts
 * as a different one.
 */
async function haveSameBytes(path: string, otherPath: string): Promise<boolean> {
  const opened: FileHandle[] = []
  try {
    const [{ size }, found] = await Promise.all([stat(path), stat(otherPath)])
    if (!found.isFile() || found.size !== size) return false
    for (const each of [path, otherPath]) opened.push(await open(each))
    return await areEqual(opened as [FileHandle, FileHandle], size)
  } catch {
    return false
  } finally {
    for (const each of opened) await each.close().catch(() => {})
  }
}

async function areEqual([file, other]: readonly [FileHandle, FileHandle], size: number): Promise<boolean> {
  const [piece, otherPiece] = [Buffer.alloc(PIECE_BYTES), Buffer.alloc(PIECE_BYTES)]
  for (let at = 0; at < size; ) {
    const [read, otherRead] = await Promise.all([file.read(piece, 0, PIECE_BYTES, at), other.read(otherPiece, 0, PIECE_BYTES, at)])
    const length = Math.min(read.bytesRead, otherRead.bytesRead)
    // Nothing comes when somebody has shortened the file meanwhile.
    if (!length || piece.compare(otherPiece, 0, length, 0, length)) return false
    at += length
  }
  return true
}
