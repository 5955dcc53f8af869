import { join } from 'node:path'
import { app } from 'electron'
import { loadProgram } from './desktop/main/load-program'
import { giveUp, prepareProcess } from './desktop/main/process'

// Electron runs this file. It reads the client's own code only if no client runs yet, and uses what an earlier start has compiled.

try {
  const start = prepareProcess({ appFolder: __dirname })
  if (start) {
    const { startClient } = loadProgram(join(__dirname, 'main.js'), start) as typeof import('./main')
    startClient(start)
  } else app.exit(0)
} catch (error) {
  giveUp(error)
}
