import { buildClient } from './build'
import { isProgram } from './chromium.mjs'
import { runAs } from './client'

/** The same build as on classroom PCs. */
export async function run(args: string[]) {
  const electron = process.env.ELECTRON || `node_modules/electron/dist/electron${process.platform === 'win32' ? '.exe' : ''}`
  if (!isProgram(electron)) {
    console.error(`There is no Electron at ${electron}: set ELECTRON to the program of an Electron 22, or use \`npm start\`.`)
    process.exitCode = 1
    return
  }
  await buildClient()
  runAs(electron, ['.', ...args])
}
