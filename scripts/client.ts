import { spawn } from 'node:child_process'
import { constants } from 'node:os'
import { buildClient } from './build'
import { clientArguments, interrupted, stopProcess } from './client-process'

/** The client alone, against the server that its environment variables name. */
export async function run(args: string[]) {
  await buildClient()
  runAs(process.execPath, [...clientArguments(), ...args])
}

/** Lets a program stand for this one: its output, its end, its exit code. */
export function runAs(program: string, args: string[]) {
  // The client notices by the channel when this process was killed, and ends too.
  const child = spawn(program, args, { stdio: ['inherit', 'inherit', 'inherit', 'ipc'] })
  child.once('exit', (code, signal) => process.exit(code ?? 128 + (signal ? constants.signals[signal] : 0)))
  interrupted().then(() => stopProcess(child))
}
