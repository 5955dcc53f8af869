import { join } from 'node:path'
import { readJson, writeJson } from '../../desktop/main/files'
import { fields } from '../../desktop/shared/read'
import { type DisplayPreferences, normalizeDisplayPreferences } from '../shared/display-preferences'

/** How large texts are on this PC. A damaged document counts as none: everybody can set the sizes again. */
export function createDisplayPreferences({ userData }: { userData: string }) {
  const file = join(userData, 'display-preferences.json')
  const read = (): DisplayPreferences => normalizeDisplayPreferences(readJson(file))
  return {
    read,
    /** Changes the given fields alone. */
    save(changes: unknown): DisplayPreferences {
      const saved = normalizeDisplayPreferences({ ...read(), ...fields(changes) })
      writeJson(file, saved)
      return saved
    },
  }
}
