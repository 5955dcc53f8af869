import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { setTimeout } from 'node:timers/promises'

/** An empty folder that is removed after the test. */
export function createTestFolder(context: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'tavrel-'))
  context.after(() => removeFolder(folder))
  return folder
}

/** Removes a folder. Tries again while something is still being written into it, since that comes to its end meanwhile. */
export async function removeFolder(folder: string): Promise<void> {
  for (let tries = 50; ; tries--) {
    try {
      return rmSync(folder, { recursive: true, force: true })
    } catch (error) {
      if (tries === 0) throw error
      await setTimeout(50)
    }
  }
}
