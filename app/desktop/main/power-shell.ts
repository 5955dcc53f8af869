import type { CommandOptions, RunCommand } from './run-command'

/** Encoded, so that no character of a script is read by a command line; what comes from outside goes in by the environment. */
export const scriptArguments = (script: string) => [
  '-NoLogo',
  '-NoProfile',
  '-NonInteractive',
  '-ExecutionPolicy',
  'Bypass',
  // Without this, PowerShell 2.0 itself reads the input that is meant for the script, and waits for its end.
  '-InputFormat',
  'None',
  '-EncodedCommand',
  Buffer.from(script, 'utf16le').toString('base64'),
]

/** Begins a script: otherwise, Chinese would come in the PC's code page. It may fail, since a hidden process may have no console. */
export const SAY_UTF8 = 'try { [Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false } catch {}'

/** Lets a script have a class, in the C# 2 of Windows 7. By itself, PowerShell takes a warning of the compiler for an error. */
export const addClass = (source: string) => `Add-Type -IgnoreWarnings -TypeDefinition @'
${source}
'@`

/** Runs a script of ours. */
export const execPowerShellEncoded = (runCommand: RunCommand, script: string, options: CommandOptions) =>
  runCommand('powershell.exe', scriptArguments(script), options)
