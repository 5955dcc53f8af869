import { existsSync } from 'node:fs'
import type { App } from 'electron'

export interface StartupLoginNeeds {
  app: Pick<App, 'getLoginItemSettings' | 'setLoginItemSettings'>
  platform: NodeJS.Platform
  /** False for a build in the project, one of the store, and the check of a package. */
  mayRegister: boolean
  executable: string
  startupName: string
  /** The entry that the installer makes. */
  shortcut: string
}

/** At each start: has the system start the client, unless the installer has seen to it. Says what it did. */
export function configureStartupLogin({ app, platform, mayRegister, executable, startupName, shortcut }: StartupLoginNeeds) {
  const isWindows = platform === 'win32'
  if (!mayRegister || (!isWindows && platform !== 'darwin')) return 'skipped'
  const item = { path: executable, args: [], ...(isWindows && { name: startupName }) }
  if (isWindows && existsSync(shortcut)) {
    // One that was unpacked and started before would be started twice.
    if (app.getLoginItemSettings({ path: executable, args: [] }).openAtLogin) app.setLoginItemSettings({ ...item, openAtLogin: false })
    return 'installer shortcut present'
  }
  // Whoever has switched it off in the Task Manager wants it to stay so.
  const known = isWindows && app.getLoginItemSettings({ path: executable }).launchItems.find(({ name }) => name === startupName)
  app.setLoginItemSettings({ ...item, openAtLogin: true, openAsHidden: true, enabled: known ? known.enabled : true })
  return 'login item registered'
}
