import { readFileSync, statSync } from 'node:fs'
import { fields, firstText, isFields, text } from '../../desktop/shared/read'
import type { SavedLoginState } from '../shared/channels'

const LARGEST_LOGIN_BYTES = 2 ** 20

/** Whether the next start will find a login in this file that it can use. */
export function inspectSavedLogin(file: string): SavedLoginState {
  try {
    const found = statSync(file, { throwIfNoEntry: false })
    if (!found) return 'missing'
    if (found.size > LARGEST_LOGIN_BYTES) return 'corrupt'
    const login: unknown = JSON.parse(readFileSync(file, 'utf8'))
    const hasCredential = ['token', 'sessionToken', 'accessToken', 'jwt'].some((name) => text(fields(login)[name]))
    return isFields(login) && firstText(login, 'classId', 'class_id') && hasCredential ? 'ready' : 'incomplete'
  } catch (error) {
    return error instanceof SyntaxError ? 'corrupt' : 'unreadable'
  }
}
