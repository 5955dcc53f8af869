import { addClass, execPowerShellEncoded, SAY_UTF8 } from '../../desktop/main/power-shell'
import { convertToUTF8 } from '../../desktop/main/program-output'
import type { CommandOptions, RunCommand } from '../../desktop/main/run-command'

/**
 * Leaves out comments and indents: a command line of Windows holds 32,767 characters, and each character takes nearly
 * three once it is encoded.
 */
const compact = (source: string) => source.replace(/^\s*(\/\/.*)?/gm, '')

/** By itself PowerShell would wrap what goes wrong into XML. */
const scriptOf = (source: string, line: string) => `${SAY_UTF8}
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
try {
  ${addClass(compact(source))}
  ${line}
} catch {
  [Console]::Error.WriteLine($_.Exception.Message)
  exit 1
}`

/**
 * Lets Windows compile a class, runs a line of PowerShell with it, and gives what that printed. Rejects with what went
 * wrong. Windows 7 has only C# 2, and a PowerShell that knows no JSON.
 */
export async function runWithClass(runCommand: RunCommand, source: string, line: string, options: CommandOptions): Promise<string> {
  const { code, output, errors } = await execPowerShellEncoded(runCommand, scriptOf(source, line), options)
  if (code !== 0) throw new Error(convertToUTF8(errors, 'win32').trim() || `powershell.exe ended with ${code}`)
  return output.toString().trim()
}
