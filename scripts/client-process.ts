import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { patienceMs } from '../school/patience'
import { classroomNode } from './classroom-pc.mjs'

/** What Node.js is told, to run the built client in the browser shell. */
export const clientArguments = (main = 'dist/app/start.js') => ['--require', './dist/browser-shell/hook.js', main]

interface Options {
  args?: string[]
  environment?: Record<string, string>
  /** What is run instead of the client. */
  main?: string
  /** Hears all that the client says, as it says it. */
  hear?: (text: string) => void
}

/** Starts the built client, on the Node.js of classroom PCs where it can be had, and waits for the address of its screen. */
export function startClient({ args = [], environment = {}, main, hear }: Options) {
  const startedAt = Date.now()
  const client = spawn(classroomNode() ?? process.execPath, [...clientArguments(main), ...args], {
    env: { ...process.env, ...environment },
    // The last one lets tests act as the PC around the client.
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  })
  const ended = new Promise<number | string>((resolve) => client.once('close', (code, signal) => resolve(code ?? signal ?? 0)))
  let output = ''
  const screen = new Promise<string>((resolve, reject) => {
    const read = (chunk: string) => {
      // The client may run all day; the end of its output tells why it ended.
      output = (output + chunk).slice(-100_000)
      hear?.(chunk)
      const address = /^Classroom's screen: (\S+)$/m.exec(output)?.[1]
      if (address) resolve(address)
    }
    for (const stream of [client.stdout, client.stderr]) stream?.setEncoding('utf8').on('data', read)
    const fail = (what: string) => reject(new Error(`${what}:\n${output}`))
    client.once('error', reject)
    ended.then((code) => fail(`The client ended (${code}) before it showed its screen`))
    setTimeout(fail, patienceMs, `The client showed no screen within ${patienceMs} ms`).unref()
  })
  // A failed start reaches those who wait for the screen. Without any, Node.js would end this process for it.
  screen.catch(() => {})

  return {
    process: client,
    startedAt,
    screen,
    /** Settles with the exit code, or the signal that ended it. */
    ended,
    output: () => output,
    stop: () => stopProcess(client, ended),
  }
}

/** Settles when this process is to end. */
export const interrupted = () => Promise.race([once(process, 'SIGINT'), once(process, 'SIGTERM'), once(process, 'SIGHUP')])

/**
 * Asks a program to end, and makes it end when it does not. Ctrl-C in a terminal has reached it as well: the same signal
 * once more would not let it finish.
 */
export async function stopProcess(running: ChildProcess, ended: Promise<unknown> = once(running, 'close')) {
  if (running.exitCode !== null || running.signalCode !== null) return
  running.kill('SIGTERM')
  const force = setTimeout(() => running.kill('SIGKILL'), 10_000)
  await ended
  clearTimeout(force)
}
