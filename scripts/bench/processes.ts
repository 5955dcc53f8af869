import { readdirSync, readFileSync } from 'node:fs'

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
