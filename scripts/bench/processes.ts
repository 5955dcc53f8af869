import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'

// Linux only, as is the browser shell's use in practice.

/** All that a process has started, and what that has started. */
function startedBy(pid: number): number[] {
  const children = readdirSync(`/proc/${pid}/task`).flatMap((task) => readFileSync(`/proc/${pid}/task/${task}/children`, 'utf8').split(' '))
  return children.filter(Boolean).flatMap((child) => [Number(child), ...startedBy(Number(child))])
}

const isPartOf = (kind: string) => (pid: number) => readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(`--type=${kind}`)

/** The browser's pages among them, and all that draws for these. */
export const pagesOf = (pid: number) => startedBy(pid).filter(isPartOf('renderer'))
export const drawersOf = (pid: number) => [...pagesOf(pid), ...startedBy(pid).filter(isPartOf('gpu-process'))]

/** How long the processes that draw pages have computed meanwhile. */
export async function busyMs(ms: number): Promise<number> {
  const before = processorMs()
  await wait(ms)
  return processorMs() - before
}

function processorMs(): number {
  const TICK_MS = 10
  return drawersOf(process.pid).reduce((sum, pid) => {
    // The name, in brackets, may hold anything.
    const [, fields = ''] = readFileSync(`/proc/${pid}/stat`, 'utf8').split(/\) (?!.*\) )/)
    const [user = 0, system = 0] = fields.split(' ').slice(11, 13).map(Number)
    return sum + (user + system) * TICK_MS
  }, 0)
}
