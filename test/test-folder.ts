import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'

/** An empty folder that goes with the test, also when something is still written into it. */
export function createTestFolder(context: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'tavrel-'))
  context.after(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }))
  return folder
}
