import { createHash } from 'node:crypto'
import { readFileSync, renameSync } from 'node:fs'
import { rename, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Script } from 'node:vm'
import { type Clock, systemClock } from './clock'

/** How long after its start the client has run all that a start needs. */
const STARTED_MS = 20_000
const DIGEST_LENGTH = 16
/** How many characters the digest has that stands at the end of each build. */
const ID_LENGTH = 32

/**
 * Returns what a program of the client exports. Its file holds one function, as the module system makes it, in ASCII
 * alone. To read and compile it is a good part of a start on an old PC, so what V8 has made of it is kept for the next
 * start.
 */
export function loadProgram(file: string, { userData }: { userData: string }, clock: Pick<Clock, 'after'> = systemClock): object {
  const source = readFileSync(file)
  const kept = join(userData, 'compiled-program')
  // The compiled code has this name until the client has started, so code that keeps the client from starting is used only once.
  const tried = `${kept}.tried`
  const cachedData = take(kept, tried, source)
  const script = new Script(source.toString('latin1'), { filename: file, cachedData })
  const module = { exports: {} }
  script.runInThisContext()(module.exports, require, module, file, join(file, '..'))

  async function keep() {
    if (!cachedData || script.cachedDataRejected) {
      const compiled = script.createCachedData()
      // In the background: a file that a power cut leaves half written does not count.
      await writeFile(tried, Buffer.concat([digest(source, compiled), compiled]))
    }
    await rename(tried, kept)
  }
  clock.after(STARTED_MS, () => {
    keep().catch((error) => {
      console.warn('[startup] the next start compiles the client anew:', error)
      // A full disk has taken only a part of it.
      return rm(tried, { force: true }).catch(() => {})
    })
  })
  return module.exports
}

/** V8 itself only looks at the program's length. */
const digest = (source: Buffer, compiled: Buffer) => createHash('md5').update(source.subarray(-ID_LENGTH)).update(compiled).digest()

function take(kept: string, tried: string, source: Buffer): Buffer | undefined {
  try {
    renameSync(kept, tried)
    const found = readFileSync(tried)
    const compiled = found.subarray(DIGEST_LENGTH)
    return digest(source, compiled).equals(found.subarray(0, DIGEST_LENGTH)) ? compiled : undefined
  } catch {
    return undefined
  }
}
