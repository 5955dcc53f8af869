import type { CommandOptions, RunCommand } from './run-command'

/** Encoded, so that no character of a script is read by a command line; what comes from outside goes in by the environment. */
export const scriptArguments = (script: string) => [
  '-NoLogo',
  '-NoProfile',
  '-NonInteractive',
  '-ExecutionPolicy',
  'Bypass',
  // PowerShell 2.0 reads what a script is told meanwhile, and waits for its end.
  '-InputFormat',
  'None',
  '-EncodedCommand',
  Buffer.from(script, 'utf16le').toString('base64'),
]

/** Stands first in a script: Chinese would come in the code page of the PC. A hidden process may have no console to set it on. */
export const SAY_UTF8 = 'try { [Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false } catch {}'

/** Lets a script have a class, in the C# 2 of Windows 7. By itself, PowerShell takes a warning of the compiler for an error. */
export const addClass = (source: string) => `Add-Type -IgnoreWarnings -TypeDefinition @'
${source}
'@`

/** Runs a script of ours. */
export const execPowerShellEncoded = (runCommand: RunCommand, script: string, options: CommandOptions) =>
  runCommand('powershell.exe', scriptArguments(script), options)
