import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { LoginItemSettings } from 'electron'

/** What the shell itself remembers from one start to the next, in the user-data folder. */
export interface Remembered {
  /** Lets a screen that was open before in again after a restart. */
  pass?: string
  viewport?: { width: number; height: number }
  loginItems?: Record<string, Pick<LoginItemSettings, 'openAtLogin'>>
}

const fileIn = (userData: string) => join(userData, 'browser-shell.json')

export function recall(userData: string): Remembered {
  try {
    return JSON.parse(readFileSync(fileIn(userData), 'utf8'))
  } catch {
    return {}
  }
}

export function remember(userData: string, news: Remembered): void {
  mkdirSync(userData, { recursive: true })
  const file = fileIn(userData)
  writeFileSync(`${file}.tmp`, JSON.stringify({ ...recall(userData), ...news }), { mode: 0o600 })
  renameSync(`${file}.tmp`, file)
}
