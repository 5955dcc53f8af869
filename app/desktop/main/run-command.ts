import { spawn } from 'node:child_process'

export interface CommandOptions {
  timeoutMs: number
  /** Written to its standard input. */
  input?: string
  maxOutputBytes?: number
  environment?: Record<string, string>
  /** Ends the program when it is aborted. */
  signal?: AbortSignal
}

/** What a program said. `code` is null when it was ended from outside. */
export interface CommandResult {
  code: number | null
  output: Buffer
  errors: Buffer
}

/** Runs a program of the PC. Arguments stay separate: no shell ever reads them. Rejects when it cannot start or takes too long. */
export type RunCommand = (program: string, args: readonly string[], options: CommandOptions) => Promise<CommandResult>

export const runCommand: RunCommand = (program, args, { timeoutMs, input, maxOutputBytes = 2 ** 21, environment, signal }) =>
  new Promise((resolve, reject) => {
    if (signal?.aborted) throw new Error(`${program}: stopped`)
    const child = spawn(program, args, { windowsHide: true, env: { ...process.env, ...environment } })
    const output: Buffer[] = []
    const errors: Buffer[] = []
    let size = 0
    // Programs that it started may live on and hold its output open, so its end is not waited for.
    const end = (reason: string) => {
      child.kill('SIGKILL')
      reject(new Error(`${program}: ${reason}`))
    }
    const stop = () => end('stopped')
    const timer = setTimeout(() => end(`no end within ${timeoutMs} ms`), timeoutMs)
    signal?.addEventListener('abort', stop)
    const collect = (into: Buffer[]) => (chunk: Buffer) => {
      size += chunk.length
      if (size > maxOutputBytes) end('too much output')
      else into.push(chunk)
    }
    child.stdout.on('data', collect(output))
    child.stderr.on('data', collect(errors))
    child.on('error', reject)
    child.on('close', (code) => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', stop)
      resolve({ code, output: Buffer.concat(output), errors: Buffer.concat(errors) })
    })
    // A program that ends without reading its input closes the pipe early.
    child.stdin.on('error', () => {})
    child.stdin.end(input)
  })
