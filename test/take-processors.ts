import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:net'

/**
 * While many test files run side by side, as many as there are processors keep to two of them each, and so does all that they start
 * from now on. A classroom is hardly slower there, and takes a fifth less of their time: its many threads wake each other in fewer
 * places. Any other file runs wherever there is room.
 */
export async function takeProcessors(): Promise<void> {
  if (process.platform !== 'linux' || !Number(process.env.SIDE_BY_SIDE)) return
  const processors = processorsOfThisProcess()
  for (const [index, first] of processors.entries()) {
    if (!(await take(first))) continue
    spawnSync('taskset', ['-apc', `${first},${processors[(index + 1) % processors.length]}`, String(process.pid)])
    return
  }
}

/** The processors that this process may run on, which the kernel writes as `0-3,6`. */
function processorsOfThisProcess(): number[] {
  const [, list = '0'] = /^Cpus_allowed_list:\s*(.+)$/m.exec(readFileSync('/proc/self/status', 'utf8')) ?? []
  return list.split(',').flatMap((range) => {
    const [first = 0, last = first] = range.split('-').map(Number)
    return Array.from({ length: last - first + 1 }, (_, index) => first + index)
  })
}

/**
 * Takes a processor for this process. It is marked by a name in the kernel, which no other process can take until this one has
 * ended, however it ends.
 */
const take = (processor: number) =>
  new Promise<boolean>((resolve) => {
    createServer()
      .once('error', () => resolve(false))
      .listen(`\0tavrel-tests-${processor}`, () => resolve(true))
      .unref()
  })
