import { scriptArguments } from '../../desktop/main/power-shell'
import type { WindowsCommand } from './windows-command'

const MISSING = 'missing'
/** What Windows answers for a file, and so for a task, that is not there. */
const NOT_FOUND = -2147024894

/** What is quoted for PowerShell may hold the signs that it takes for quotes: these stand twice. */
const quoted = (text: string) => `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`

/** Works in the PowerShell of Windows 7 too. The answer is Base64, since a path may hold characters that the PC's code page lacks. */
const scriptFor = (task: string) => `
$ErrorActionPreference = 'Stop'
try {
  $service = New-Object -ComObject Schedule.Service
  $service.Connect()
  $folder = $service.GetFolder('\\')
  try { $xml = $folder.GetTask(${quoted(task)}).Xml }
  catch {
    $code = [Runtime.InteropServices.Marshal]::GetHRForException($_.Exception.GetBaseException())
    if ($code -ne ${NOT_FOUND}) { throw }
    [Console]::Out.Write('${MISSING}')
    exit 0
  }
  [Console]::Out.Write([Convert]::ToBase64String([Text.Encoding]::Unicode.GetBytes($xml)))
} catch {
  [Console]::Error.WriteLine($_.Exception.Message)
  exit 1
}`

/** Asks Windows' task scheduler itself for the definition of a task; undefined where there is none. */
export async function readByScheduler(run: WindowsCommand, task: string): Promise<string | undefined> {
  const said = (await run('powershell.exe', ...scriptArguments(scriptFor(task)))).trim()
  if (said === MISSING) return undefined
  const xml = Buffer.from(said, 'base64').toString('utf16le')
  if (!xml.includes('<Task')) throw new Error(`Windows' task scheduler says nothing of ${task}`)
  return xml
}
