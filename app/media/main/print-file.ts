import type { Core } from '../../desktop/main/core'
import { execPowerShellEncoded } from '../../desktop/main/power-shell'
import { convertToUTF8 } from '../../desktop/main/program-output'
import type { CommandResult } from '../../desktop/main/run-command'
import { refuse } from '../../desktop/shared/outcome'
import type { Printers } from './printers'
import type { PrintFile } from './received-files'

// The path and the number of copies come as variables, so that no name is ever read as a command.
const PRINT_ON_WINDOWS = `
foreach ($copy in 1..[int]$env:PRINT_COPIES) {
  Start-Process -FilePath $env:PRINT_FILE -Verb Print -WindowStyle Hidden -ErrorAction Stop
  Start-Sleep -Seconds 3
}`

/** What `print.exe` can put on paper: of anything else it prints pages of signs. */
const PLAIN_TEXT = /\.(txt|csv|log|md)$/i

/** Prints on the class's printer, else on the system's own, with the program that the kind of file belongs to. */
export function createPrintFile({
  platform,
  runCommand,
  printers,
}: Pick<Core, 'platform' | 'runCommand'> & { printers: Pick<Printers, 'chosen' | 'makeSystemDefault'> }): PrintFile {
  return async (path, options, wanted) => {
    const printer = wanted ?? printers.chosen()
    const copies = options?.enablePrinting ? options.printCopies : 0
    if (!(copies > 0)) return
    const timeoutMs = 60_000 + copies * 10_000
    if (platform !== 'win32') {
      return expectSuccess(await runCommand('lp', [...(printer ? ['-d', printer] : []), '-n', String(copies), path], { timeoutMs }))
    }

    const isReady = !printer || (await printers.makeSystemDefault(printer))
    // A teacher's file had better come out on another printer than not at all.
    if (!isReady && wanted) refuse(`打印机“${wanted}”不可用`)
    const environment = { PRINT_FILE: path, PRINT_COPIES: String(copies) }
    const printed = await execPowerShellEncoded(runCommand, PRINT_ON_WINDOWS, { timeoutMs, environment })
    if (printed.code === 0 || !PLAIN_TEXT.test(path)) return expectSuccess(printed)
    for (let copy = 0; copy < copies; copy++) {
      expectSuccess(await runCommand('print.exe', [...(printer ? [`/d:${printer}`] : []), path], { timeoutMs }))
    }
  }

  function expectSuccess({ code, errors }: CommandResult): void {
    if (code !== 0) refuse(convertToUTF8(errors, platform).trim().split('\n')[0] || `打印程序返回 ${code}`)
  }
}
