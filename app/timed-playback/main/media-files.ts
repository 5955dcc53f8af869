import { statSync } from 'node:fs'
import { join, sep } from 'node:path'
import { localPath } from '../../desktop/main/senders'
import { shortStableHash } from '../../desktop/main/stable-hash'

/** Where a class's sounds and pictures lie: brought by teachers, or fetched from the school before they are due. */
export const mediaFolders = (userData: string, classId: string) => {
  const root = join(userData, 'local-recurring-media')
  const ofClass = `class-${shortStableHash(classId)}`
  return { imported: join(root, 'imported', ofClass), cached: join(root, ofClass) }
}

/** Whether a `file:` address names a file that is there. */
export function isUsableFile(address = ''): boolean {
  const path = localPath(address)
  return path !== '' && !!statSync(path, { throwIfNoEntry: false })?.isFile()
}

/** Whether a `file:` address leads into a folder, and not out of it again. */
export const isInFolder = (address: string, folder: string) => localPath(address).startsWith(folder + sep)
