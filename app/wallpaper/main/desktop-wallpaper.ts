import { readFile, stat } from 'node:fs/promises'
import { win32 } from 'node:path'
import type { Rectangle } from 'electron'
import { convertToUTF8 } from '../../desktop/main/console'
import { execPowerShellEncoded } from '../../desktop/main/power-shell'
import type { CommandResult, RunCommand } from '../../desktop/main/run-command'
import { imageFormat, MAX_BYTES } from '../../desktop/shared/pictures'
import { fields, isFields, number, text } from '../../desktop/shared/read'
import type { DesktopAttachResult } from '../shared/channels'
import type { DesktopBackground } from '../shared/snapshot'
import { nativeSource } from './desktop-host'

/** A hidden desktop answers late, after the PC has woken up for example. */
const ATTACH_TIMEOUT_MS = 12_000
const TIMEOUT_MS = 7000
const MAX_OUTPUT_BYTES = 65_536

const HANDLE = /^0x[\da-f]+$/i

/** A command line of Windows holds 32,767 characters, and encoded each of these takes nearly three. */
const compactSource = nativeSource.replace(/^\s*(\/\/.*)?/gm, '')

/** What goes wrong is said as plain text: by itself, PowerShell would wrap it into XML. */
const scriptOf = (call: string) => `
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
try {
  Add-Type -TypeDefinition @'
${compactSource}
'@
  [ClassroomDesktopHost]::${call}
} catch {
  [Console]::Error.WriteLine($_.Exception.Message)
  exit 1
}`

/** Throws for what can be no window, or no place on a screen. */
export function buildAttachScript(handle: string, { x, y, width, height }: Rectangle, owner = process.pid): string {
  if (!HANDLE.test(handle)) throw new Error('Invalid native window handle')
  if (![x, y, width, height].every(Number.isSafeInteger) || width <= 0 || height <= 0) throw new Error('Invalid physical desktop bounds')
  return scriptOf(`Attach(${handle}, ${x}, ${y}, ${width}, ${height}, ${owner})`)
}

/** Success is only what the script has seen for itself. */
export function parseAttachResult({ code, output, errors }: CommandResult): DesktopAttachResult {
  if (code !== 0) return failed(convertToUTF8(errors, 'win32').trim() || `powershell.exe ended with ${code}`)
  const result = parse(output)
  if (!isFields(result)) return failed('Invalid native attachment response')
  const { ok, parent, icons, worker, bounds, error } = result
  if (ok === true && parent && icons && worker && bounds) return result as DesktopAttachResult
  return failed(text(error) || 'Missing native attachment verification')
}

const failed = (error: string) => ({ ok: false, error })

/** Makes a window the lowest of the desktop, below the icons. `bounds` count the screen's own pixels. */
export async function attachDesktopWindow(handle: string, bounds: Rectangle, runCommand: RunCommand): Promise<DesktopAttachResult> {
  const script = buildAttachScript(handle, bounds)
  try {
    return parseAttachResult(await run(runCommand, script, ATTACH_TIMEOUT_MS))
  } catch (error) {
    return failed((error as Error).message)
  }
}

/** Has Windows paint its desktop anew where a window was. */
export async function refreshDesktopHost(handle: string | undefined, runCommand: RunCommand): Promise<boolean> {
  if (handle !== undefined && !HANDLE.test(handle)) return false
  try {
    const { code, output } = await run(runCommand, scriptOf(`RefreshHost(${handle ?? 0})`))
    return code === 0 && output.toString().trim() === 'True'
  } catch (error) {
    console.warn('[welcome-wallpaper] refresh:', error)
    return false
  }
}

/** The picture that Windows shows on the display with these bounds, which count the screen's own pixels. */
export async function readWindowsDesktopBackground(runCommand: RunCommand, { x, y, width, height }: Rectangle): Promise<DesktopBackground> {
  try {
    const middle = [x + width / 2, y + height / 2].map(Math.round)
    const { code, output, errors } = await run(runCommand, scriptOf(`ReadBackground(${middle.join(', ')})`))
    if (code !== 0) throw new Error(convertToUTF8(errors, 'win32').trim())
    const { file, color, position, monitorId } = fields(parse(output))
    const image = await readPicture(text(file))
    return { image, color: text(color), position: number(position), monitorId: text(monitorId) }
  } catch (error) {
    console.warn('[system-wallpaper] not read:', error)
    return { image: null }
  }
}

async function readPicture(file: string): Promise<string | null> {
  try {
    if (!win32.isAbsolute(file)) return null
    const found = await stat(file)
    if (!found.isFile() || found.size > MAX_BYTES) return null
    const bytes = await readFile(file)
    const kind = imageFormat(bytes)
    return kind.success ? `data:image/${kind.format};base64,${bytes.toString('base64')}` : null
  } catch (error) {
    console.warn('[system-wallpaper] picture not read:', error)
    return null
  }
}

const run = (runCommand: RunCommand, script: string, timeoutMs = TIMEOUT_MS) =>
  execPowerShellEncoded(runCommand, script, { timeoutMs, maxOutputBytes: MAX_OUTPUT_BYTES })

function parse(output: Buffer): unknown {
  try {
    return JSON.parse(output.toString())
  } catch {
    return undefined
  }
}
