import { readFileSync, rmSync } from 'node:fs'
import { fileState, whenFree, writeWhole } from '../../desktop/main/files'
import type { ProtectedText } from '../../desktop/main/protected-text'
import { isFields, text } from '../../desktop/shared/read'
import type { AuthData } from '../shared/auth'

/** Protected on disk. All other fields stay legible. */
const CREDENTIALS = ['token', 'sessionToken', 'accessToken', 'jwt', 'classToken', 'classCode', 'deviceToken'] as const

/** Earlier versions wrote these in another spelling, or in both. From here on there is one. */
const OLD_SPELLINGS = {
  classCode: 'class_code',
  classId: 'class_id',
  className: 'class_name',
  schoolId: 'school_id',
  schoolName: 'school_name',
  deviceUid: 'device_uid',
  deviceId: 'device_id',
  deviceToken: 'device_token',
}

/** The file that says which class this PC is logged in as. Nobody else reads or writes it. */
export interface SavedLogin {
  /** With its credentials in plain; null when there is none, or none that can be read. */
  readAuthData(): AuthData | null
  /** Throws when the file cannot be written; the old one then stands. */
  writeAuthData(auth: AuthData): void
  deleteAuthData(): void
}

export function createSavedLogin({ file, protectedText }: { file: string; protectedText: ProtectedText }): SavedLogin {
  // Every event of the gateway asks whose login it is, so the file is read again only when it has changed.
  let known: { state: string; auth: AuthData | null } = { state: '', auth: null }

  function writeAuthData(auth: AuthData): void {
    const stored: AuthData = { ...auth }
    for (const name of CREDENTIALS) {
      const credential = text(stored[name])
      if (credential) stored[name] = protectedText.protect(credential)
    }
    writeWhole(file, JSON.stringify(stored, null, 2), 0o600)
    known = { state: '', auth }
  }

  return {
    writeAuthData,
    readAuthData() {
      try {
        const state = fileState(file)
        if (!state) return null
        if (state !== known.state) {
          const content = whenFree(() => readFileSync(file, 'utf8'))
          known = { state, auth: parse(content, protectedText) }
        }
      } catch (error) {
        // Another program may hold the file for a while: the class stays logged in as it was.
        console.error('[auth] the saved login cannot be read:', error)
      }
      return known.auth && { ...known.auth }
    },
    deleteAuthData() {
      known = { state: '', auth: null }
      try {
        rmSync(file, { force: true })
      } catch (failure) {
        // Left as it is, the next start would log the class in again.
        try {
          writeWhole(file, '{}')
        } catch {
          console.error('[auth] the saved login cannot be deleted:', failure)
        }
      }
    },
  }
}

function parse(content: string, protectedText: ProtectedText): AuthData | null {
  let stored: unknown
  try {
    stored = JSON.parse(content)
  } catch {
    // The parser's own words would quote the file.
    console.error('[auth] the saved login is damaged')
  }
  // An empty record is what a logout leaves where the file could not be deleted.
  if (!isFields(stored) || !Object.keys(stored).length) return null
  const auth: AuthData = { ...stored }
  for (const [name, old] of Object.entries(OLD_SPELLINGS)) {
    if (!text(auth[name]) && old in auth) auth[name] = auth[old]
    delete auth[old]
  }
  for (const name of CREDENTIALS) {
    const credential = auth[name]
    if (typeof credential === 'string' && credential) auth[name] = protectedText.unprotect(credential)
  }
  return auth
}
