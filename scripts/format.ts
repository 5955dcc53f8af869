import { spawnSync } from 'node:child_process'
import { writeMap } from './map'

/** Puts the code in order, and the map of the pages. */
export async function run() {
  writeMap()
  const { status } = spawnSync(process.execPath, ['node_modules/@biomejs/biome/bin/biome', 'check', '--write'], { stdio: 'inherit' })
  process.exit(status ?? 1)
}
