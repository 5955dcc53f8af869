import { join } from 'node:path'
import type { Connection } from '../../connection/main/connection'
import { type BackgroundFile, createBackgroundFile } from '../../desktop/main/background-file'
import type { Core } from '../../desktop/main/core'
import { readJson, writeWhole } from '../../desktop/main/files'
import { type Fields, fields, text } from '../../desktop/shared/read'

/** What this PC keeps of one class, in a file of its own: it changes with every touch of a popup. */
export interface ClassRecord<Kept> {
  classId: string
  kept: Kept
  /** `save` after each change. */
  file: BackgroundFile
}

/** Each class finds its own again, at whatever server of the school, and after any other class was logged in. */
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
    /** What counts, whatever is stored. */
    read: (stored: Fields) => Kept
  },
) {
  const records = new Map<string, ClassRecord<Kept>>()

  function open(classId: string, key: string): ClassRecord<Kept> {
    const path = join(userData, `${name}-confirmation`, `${key}.json`)
    const kept = read(fields(readJson(path) ?? moveFromSettings(`${name}Confirmation.${key.slice(0, 24)}`, path)))
    return { classId, kept, file: createBackgroundFile(path, () => JSON.stringify(kept), 0o600) }
  }

  /** Where earlier versions kept it. */
  function moveFromSettings(place: string, path: string): unknown {
    const stored = settings.getSync(place)
    if (stored === undefined) return undefined
    try {
      writeWhole(path, JSON.stringify(stored), 0o600)
      settings.unsetSync(place)
    } catch (error) {
      console.warn(`[${name}] stays in the settings for now:`, error)
    }
    return stored
  }

  return {
    /** Of the class that is logged in; always the same object while it is. */
    own(): ClassRecord<Kept> | undefined {
      const classId = text(connection.classId())
      if (!classId) return undefined
      const key = connection.storageKey(classId)
      const record = records.get(key) ?? open(classId, key)
      records.set(key, record)
      return record
    },
    /** At quitting, once nothing changes any more. */
    close(): void {
      for (const { file } of records.values()) file.close()
    },
  }
}
