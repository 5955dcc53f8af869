import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'
import { classroomChromium } from './classroom-pc.mjs'

/** The browser that shows the classroom's screen: the one `CHROMIUM` names, else the first on the search path. */
export const findChromium = () => process.env.CHROMIUM || find('chromium', 'chromium-browser', 'google-chrome')

/** The one for tests: that of classroom PCs, where it can be had. */
export const findTestChromium = () => process.env.CHROMIUM || classroomChromium() || findChromium()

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
