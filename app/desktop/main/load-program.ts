import { createHash } from 'node:crypto'
import { readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { Script } from 'node:vm'
import { type Clock, systemClock } from './clock'
import { writeWhole } from './files'

/** By then all that a start needs has run once. */
const STARTED_MS = 20_000
const ID_LENGTH = 16

/**
 * What a program of the client exports. To read and compile it is a good part of a start on an old PC, so what V8 has made
 * of it is kept beside the client's files for the next one.
 */
export function loadProgram(file: string, { userData }: { userData: string }, clock: Pick<Clock, 'after'> = systemClock): object {
  const source = readFileSync(file)
  const id = createHash('md5').update(source).digest()
  const kept = join(userData, 'compiled-program')
  // Under another name until the client stands: what would keep it from starting is used only once.
  const tried = `${kept}.tried`
  const cachedData = take(kept, tried, id)
  const script = new Script(`(function (exports, require, module, __filename, __dirname) {${source}\n})`, {
    filename: file,
    cachedData,
  })
  const module = { exports: {} }
  script.runInThisContext()(module.exports, require, module, file, join(file, '..'))

  clock.after(STARTED_MS, () => {
    try {
      if (cachedData && !script.cachedDataRejected) return renameSync(tried, kept)
      rmSync(tried, { force: true })
      writeWhole(kept, Buffer.concat([id, script.createCachedData()]))
    } catch (error) {
      console.warn('[startup] the next start compiles the client anew:', error)
    }
  })
  return module.exports
}

/** V8 itself only looks at the program's length. */
function take(kept: string, tried: string, id: Buffer): Buffer | undefined {
  try {
    renameSync(kept, tried)
    const found = readFileSync(tried)
    return id.equals(found.subarray(0, ID_LENGTH)) ? found.subarray(ID_LENGTH) : undefined
  } catch {
    return undefined
  }
}
