import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { checkFields } from './check-fields'
import { checkImports } from './check-imports'
import { checkPlaces } from './check-places'
import { checkMap } from './map'
import { takeOutSamples } from './samples'

/** Types and lint alone. */
export async function run() {
  const passed = await checkSources()
  if (passed) console.log('Types and lint are in order.')
  process.exit(passed ? 0 : 1)
}

/** Whether types and lint are in order; says what is not. */
export async function checkSources(): Promise<boolean> {
  const complaints = await Promise.all([
    takeOutSamples(),
    runQuietly('types', 'typescript/bin/tsc', '-b', '.', 'tsconfig.samples.json'),
    runQuietly('lint', '@biomejs/biome/bin/biome', 'check'),
    checkFields(),
    checkMap(),
    checkPlaces(),
    checkImports(),
  ])
  for (const complaint of complaints) if (complaint) console.error(complaint)
  return complaints.every((complaint) => complaint === '')
}

/** Resolves to what a check complains about: nothing when all is well. */
async function runQuietly(name: string, program: string, ...args: string[]) {
  const check = spawn(process.execPath, [join('node_modules', program), ...args])
  let output = ''
  for (const stream of [check.stdout, check.stderr]) stream.setEncoding('utf8').on('data', (text: string) => (output += text))
  const [code] = await once(check, 'close')
  return code === 0 ? '' : `\nThe check of ${name} found:\n${output}`
}
