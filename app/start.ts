import { join } from 'node:path'
import { app } from 'electron'
import { loadProgram } from './desktop/main/load-program'
import { giveUp, prepareProcess } from './desktop/main/process'

// What Electron runs. The client itself is read only when it does not run yet, and with what is left of an earlier start.

try {
  const start = prepareProcess({ appFolder: __dirname })
  if (start) {
    const { startClient } = loadProgram(join(__dirname, 'main.js'), start) as typeof import('./main')
    startClient(start)
  } else app.exit(0)
} catch (error) {
  giveUp(error)
}
