import { convertToUTF8 } from '../../desktop/main/console'
import type { Core } from '../../desktop/main/core'
import { execPowerShellEncoded } from '../../desktop/main/power-shell'
import type { PrintFile } from './received-files'

// The path and the number of copies come as variables, so that no name is ever read as a command.
const PRINT_ON_WINDOWS = `
foreach ($copy in 1..[int]$env:PRINT_COPIES) {
  Start-Process -FilePath $env:PRINT_FILE -Verb Print -WindowStyle Hidden -ErrorAction Stop
  Start-Sleep -Seconds 3
}`

/** Prints on the system's default printer, with the program that its kind of file belongs to. */
export function createPrintFile({ platform, runCommand }: Pick<Core, 'platform' | 'runCommand'>): PrintFile {
  return async (path, options) => {
    const copies = options?.enablePrinting ? options.printCopies : 0
    if (!(copies > 0)) return
    const timeoutMs = 60_000 + copies * 10_000
    const ended =
      platform === 'win32'
        ? execPowerShellEncoded(runCommand, PRINT_ON_WINDOWS, {
            timeoutMs,
            environment: { PRINT_FILE: path, PRINT_COPIES: String(copies) },
          })
        : runCommand('lp', ['-n', String(copies), path], { timeoutMs })
    const { code, errors } = await ended
    if (code !== 0) throw new Error(`printing ended with ${code}: ${convertToUTF8(errors, platform)}`)
  }
}
