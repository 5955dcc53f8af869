import { join } from 'node:path'
import type { Connection } from '../../connection/main/connection'
import { type BackgroundFile, createBackgroundFile } from '../../desktop/main/background-file'
import { createClassFiles, readMovedJson } from '../../desktop/main/class-files'
import type { Core } from '../../desktop/main/core'
import { type Fields, fields } from '../../desktop/shared/read'

/** What this PC keeps of one class, in a file of its own: it changes with every touch of a popup. */
export interface ClassRecord<Kept> {
  classId: string
  kept: Kept
  /** `save` after each change. */
  file: BackgroundFile
}

export function createClassRecords<Kept extends object>(
  { userData, settings }: Pick<Core, 'userData' | 'settings'>,
  {
    connection,
    name,
    read,
  }: {
    connection: Pick<Connection, 'classId' | 'storageKey'>
    /** `hygiene`. */
    name: string
    /** Reads the stored fields, whatever they are. */
    read: (stored: Fields) => Kept
  },
) {
  return createClassFiles({
    folder: join(userData, `${name}-confirmation`),
    connection,
    open(path, classId, key): ClassRecord<Kept> {
      const kept = read(fields(readMovedJson(path, settings, `${name}Confirmation.${key.slice(0, 24)}`)))
      return { classId, kept, file: createBackgroundFile(path, () => JSON.stringify(kept), 0o600) }
    },
  })
}
