import { spawnSync } from 'node:child_process'
import { createRequire } from 'node:module'
import { resolve } from 'node:path'
import { buildClient } from './build'
import { isProgram } from './chromium.mjs'
import { runAs } from './client'

/** The same build as on classroom PCs. */
export async function run(args: string[]) {
  const { program, failure } = process.env.ELECTRON ? { program: process.env.ELECTRON } : fetchElectron()
  if (!program || !isProgram(program)) {
    const reason = failure ?? `${program} is none`
    console.error(`No Electron (${reason}). Set ELECTRON to the program of an Electron 22, or ELECTRON_MIRROR to a place that has it.`)
    process.exitCode = 1
    return
  }
  await buildClient()
  runAs(program, ['dist/app', ...args])
}

/** npm brings only the package, whose own script fetches the program the first time. */
function fetchElectron(): { program?: string; failure?: string } {
  const { status, stderr } = spawnSync(process.execPath, ['node_modules/electron/install.js'], { encoding: 'utf8' })
  return status === 0 ? { program: createRequire(resolve('package.json'))('electron') } : { failure: stderr.split('\n')[0] }
}
