// Runs the test files that it is given, side by side and in this order, and tells its parent how they went. A process of
// its own, so that nothing a broken test started outlives it: all that is started here belongs to its group.
import { resolve } from 'node:path'
import { run } from 'node:test'
import { spec } from 'node:test/reporters'
import { format } from 'node:util'

/** A file whose tests have ended, but which goes on. */
const LONGEST_MS = 600_000

/** @typedef {{ failed: string[], failures: { name: string, text: string }[] }} Report */

const [sideBySide, ...paths] = process.argv.slice(2)
const files = paths.map((path) => resolve(path))
/** @type {Report} */
const report = { failed: [], failures: [] }

const tests = run({ files, concurrency: Number(sideBySide), timeout: LONGEST_MS }).on('test:complete', ({ name, details }) => {
  if (!files.includes(name)) return
  if (details.error) report.failed.push(name)
})
tests.on('test:fail', ({ name, details: { error } }) => {
  const { failureType, cause } = /** @type {Error & { failureType?: string }} */ (error)
  if (failureType !== 'subtestsFailed') report.failures.push({ name, text: cause instanceof Error ? String(cause.stack) : format(cause) })
})
tests.on('end', () => process.send?.(report))
tests.compose(new spec()).pipe(process.stdout)
