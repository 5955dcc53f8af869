import { spawnSync } from 'node:child_process'
import { createServer } from 'node:net'
import { availableParallelism } from 'node:os'

const processors = availableParallelism()

/**
 * While many test files run side by side, each keeps to two processors, and so does all that it starts from now on. A
 * classroom is hardly slower there, and takes a fifth less of their time: its many threads wake each other in fewer places.
 */
export async function takeProcessors(): Promise<void> {
  if (process.platform !== 'linux' || !Number(process.env.SIDE_BY_SIDE)) return
  for (let first = 0; first < processors; first++) {
    if (!(await take(first))) continue
    spawnSync('taskset', ['-apc', `${first},${(first + 1) % processors}`, String(process.pid)])
    return
  }
}

/** By a name in the kernel, which nobody else can take until this process has ended, however it ends. */
const take = (processor: number) =>
  new Promise<boolean>((resolve) => {
    createServer()
      .once('error', () => resolve(false))
      .listen(`\0tavrel-tests-${process.ppid}-${processor}`, () => resolve(true))
      .unref()
  })
