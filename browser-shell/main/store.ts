import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { LaunchItems } from 'electron'
import { readJson, writeWhole } from '../../app/desktop/main/files'

/** What the shell itself remembers from one start to the next, in the user-data folder. */
export interface Remembered {
  /** After a restart, lets in a screen that was already open. */
  pass?: string
  viewport?: { width: number; height: number }
  launchItems?: LaunchItems[]
}

const fileIn = (userData: string) => join(userData, 'browser-shell.json')

export const recall = (userData: string) => (readJson(fileIn(userData)) ?? {}) as Remembered

export function remember(userData: string, news: Remembered): void {
  const known = recall(userData)
  const all = { ...known, ...news }
  // Most starts bring nothing new.
  if (!isDeepStrictEqual(all, known)) writeWhole(fileIn(userData), JSON.stringify(all), 0o600)
}
