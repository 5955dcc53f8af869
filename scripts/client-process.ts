import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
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
  // A client that has itself started anew leaves its arguments here.
  const successor = join(tmpdir(), `client-${randomUUID()}.json`)
  const screen = createPromise<string>()
  const ended = createPromise<number | string>()
  let output = ''
  let client = start([...clientArguments(main), ...args], environment)

  function start(all: string[], variables: Record<string, string>): ChildProcess {
    const started = spawn(classroomNode() ?? process.execPath, all, {
      env: { ...process.env, ...variables, BROWSER_SHELL_SUCCESSOR: successor },
      // The last one lets tests act as the PC around the client.
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    })
    for (const stream of [started.stdout, started.stderr]) stream?.setEncoding('utf8').on('data', read)
    started.once('error', screen.reject)
    started.once('close', (code, signal) => {
      if (!existsSync(successor)) return ended.resolve(code ?? signal ?? 0)
      const next = JSON.parse(readFileSync(successor, 'utf8'))
      rmSync(successor)
      // On the same port, so that the open screen finds it.
      client = start(next, { ...environment, SCREEN_PORT: /^Classroom's screen: \S+:(\d+)/m.exec(output)?.[1] ?? '' })
    })
    return started
  }

  function read(chunk: string) {
    // The client may run all day; the end of its output tells why it ended.
    output = (output + chunk).slice(-100_000)
    hear?.(chunk)
    const address = /^Classroom's screen: (\S+)$/m.exec(output)?.[1]
    if (address) screen.resolve(address)
  }

  const fail = (what: string) => screen.reject(new Error(`${what}:\n${output}`))
  ended.promise.then((code) => fail(`The client ended (${code}) before it showed its screen`))
  setTimeout(fail, patienceMs, `The client showed no screen within ${patienceMs} ms`).unref()
  // A failed start reaches those who wait for the screen. Without any, Node.js would end this process for it.
  screen.promise.catch(() => {})

  return {
    /** The one that runs now: the client may have started itself anew. */
    get process() {
      return client
    },
    startedAt,
    screen: screen.promise,
    /** Settles with the exit code, or the signal that ended it. */
    ended: ended.promise,
    output: () => output,
    stop: () => stopProcess(client, ended.promise),
  }
}

function createPromise<Value>() {
  let [resolve, reject] = [(_value: Value) => {}, (_error: Error) => {}]
  const promise = new Promise<Value>((...given) => ([resolve, reject] = given))
  return { promise, resolve, reject }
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
