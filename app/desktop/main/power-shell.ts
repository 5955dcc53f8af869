import type { CommandOptions, RunCommand } from './run-command'

/** Runs a script of ours. Encoded, so that no character of it is read by a command line; what comes from outside goes in by the environment. */
export const execPowerShellEncoded = (runCommand: RunCommand, script: string, options: CommandOptions) =>
  runCommand(
    'powershell.exe',
    ['-NoProfile', '-NonInteractive', '-EncodedCommand', Buffer.from(script, 'utf16le').toString('base64')],
    options,
  )
