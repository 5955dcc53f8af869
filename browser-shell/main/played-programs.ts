import type childProcess from 'node:child_process'
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'

/** The process ids of the played programs that run now. */
export const running = new Set<number>()

/**
 * What the client and its packages get for `node:child_process`. Where programs are played, the folder `standIns` has a
 * script for Node.js in the place of each. A program without one is not found, so nothing that the client does reaches the
 * machine.
 */
export function playPrograms(real: typeof childProcess, standIns = process.env.BROWSER_SHELL_PROGRAMS): typeof childProcess {
  if (!standIns) return real
  const spawn = (program: string, args: readonly string[] = [], options: childProcess.SpawnOptions = {}) => {
    // A path may be one of Windows or of this machine.
    const standIn = join(standIns, basename(program.replaceAll('\\', '/')))
    const played = existsSync(standIn) ? real.spawn(process.execPath, [standIn, ...args], options) : real.spawn(standIn, options)
    const { pid } = played
    if (pid) {
      running.add(pid)
      played.once('exit', () => running.delete(pid))
    }
    return played
  }
  return { ...real, spawn: spawn as typeof childProcess.spawn }
}
