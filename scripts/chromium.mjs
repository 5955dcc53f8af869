import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

/** The browser that shows the classroom's screen: the one `CHROMIUM` names, else the first on the search path. */
export const findChromium = () => process.env.CHROMIUM || find('chromium', 'chromium-browser', 'google-chrome')

/** The one for tests: the same without windows of its own, which takes half the processor's time. */
export const findHeadlessChromium = () => process.env.CHROMIUM || find('chromium-headless-shell') || findChromium()

/** @param {string[]} names */
function find(...names) {
  const folders = (process.env.PATH ?? '').split(delimiter)
  return names.flatMap((name) => folders.map((folder) => join(folder, name))).find(isProgram)
}

/** @param {string} path */
export function isProgram(path) {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}
