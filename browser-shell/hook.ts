import type childProcess from 'node:child_process'
import Module from 'node:module'
import { playedPlatform } from './main/played-platform'
import { playPrograms } from './main/played-programs'
import { ownTime } from './main/time'

// Loaded with `node --require`: from then on, the client's import of `electron` is answered by this shell.

type Load = (request: string, parent: unknown, isMain: boolean) => unknown
const loader = Module as unknown as { _load: Load }
const load = loader._load
loader._load = (request, parent, isMain) => {
  if (request === 'electron') return require('./main/electron').electron
  // The client reads its platform from here; Node.js itself and the packages go on with the real one.
  if (request === 'node:process' && playedPlatform) return { platform: playedPlatform }
  const loaded = load(request, parent, isMain)
  return /^(node:)?child_process$/.test(request) ? playPrograms(loaded as typeof childProcess) : loaded
}

// Only tests start the client with a channel to its process, and move its time by it.
if (process.send) ownTime()
