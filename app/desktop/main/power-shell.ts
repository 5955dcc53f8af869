import type { CommandOptions, RunCommand } from './run-command'

/** Encoded, so that no character of a script is read by a command line; what comes from outside goes in by the environment. */
export const scriptArguments = (script: string) => [
  '-NoLogo',
  '-NoProfile',
  '-NonInteractive',
  '-ExecutionPolicy',
  'Bypass',
  '-EncodedCommand',
  Buffer.from(script, 'utf16le').toString('base64'),
]

/** Runs a script of ours. */
export const execPowerShellEncoded = (runCommand: RunCommand, script: string, options: CommandOptions) =>
  runCommand('powershell.exe', scriptArguments(script), options)
