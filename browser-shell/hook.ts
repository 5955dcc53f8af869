import Module from 'node:module'
import { ownTime } from './main/time'

// Loaded with `node --require`: from then on, the client's import of `electron` is answered by this shell.

type Load = (request: string, parent: unknown, isMain: boolean) => unknown
const loader = Module as unknown as { _load: Load }
const load = loader._load
loader._load = (request, parent, isMain) => (request === 'electron' ? require('./main/electron').electron : load(request, parent, isMain))

// Whoever keeps a channel to its client may be a test.
if (process.send) ownTime()
