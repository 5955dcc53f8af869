import { readFile, stat } from 'node:fs/promises'
import { win32 } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Rectangle } from 'electron'
import type { RunCommand } from '../../desktop/main/run-command'
import { imageFormat, MAX_BYTES } from '../../desktop/shared/pictures'
import { fields, isFields, number, text } from '../../desktop/shared/read'
import type { DesktopAttachResult } from '../shared/channels'
import type { DesktopBackground } from '../shared/snapshot'
import { nativeSource } from './desktop-host'
import { runWithClass } from './windows-class'

/** A desktop that has just come up answers late. */
const ATTACH_TIMEOUT_MS = 12_000
const TIMEOUT_MS = 7000
const MAX_OUTPUT_BYTES = 65_536

/** Makes a window the lowest of the desktop, below the icons. `bounds` count the screen's own pixels. */
export async function attachDesktopWindow(handle: string, bounds: Rectangle, runCommand: RunCommand): Promise<DesktopAttachResult> {
  const { x, y, width, height } = bounds
  try {
    return parseAttachResult(await run(runCommand, `Attach(${[handle, x, y, width, height, process.pid].join(', ')})`, ATTACH_TIMEOUT_MS))
  } catch (error) {
    return { ok: false, error: (error as Error).message }
  }
}

/** Reads the script's answer. It is a success only where the script has seen the window in its place. */
function parseAttachResult(output: string): DesktopAttachResult {
  const result = parse(output)
  if (!isFields(result)) return { ok: false, error: 'Invalid native attachment response' }
  const { ok, parent, icons, worker, bounds, error } = result
  if (ok === true && parent && icons && worker && bounds) return result as DesktopAttachResult
  return { ok: false, error: text(error) || 'Missing native attachment verification' }
}

/** Has Windows paint its desktop anew where a window of ours was. `handle` is the window of Windows that held it. */
export async function refreshDesktopHost(handle: string | undefined, runCommand: RunCommand): Promise<boolean> {
  try {
    return (await run(runCommand, `RefreshHost(${handle ?? 0})`)) === 'True'
  } catch (error) {
    console.warn('[welcome-wallpaper] refresh:', error)
    return false
  }
}

/** What Windows shows on the display with these bounds, which count the screen's own pixels. */
export async function readWindowsDesktopBackground(runCommand: RunCommand, { x, y, width, height }: Rectangle): Promise<DesktopBackground> {
  try {
    const middle = [x + width / 2, y + height / 2].map(Math.round)
    const { file, color, position, monitorId } = fields(parse(await run(runCommand, `ReadBackground(${middle.join(', ')})`)))
    return { image: await readPicture(text(file)), color: text(color), position: number(position), monitorId: text(monitorId) }
  } catch (error) {
    console.warn('[system-wallpaper] not read:', error)
    return { image: null }
  }
}

/** Windows holds the file for a moment while it writes it. */
const HELD = ['EBUSY', 'EPERM', 'EACCES']
const HELD_MS = 300

async function readPicture(file: string, attempts = 5): Promise<string | null> {
  try {
    if (!win32.isAbsolute(file)) return null
    const found = await stat(file)
    if (!found.isFile() || found.size > MAX_BYTES) return null
    const bytes = await readFile(file)
    const kind = imageFormat(bytes)
    return kind.success ? `data:image/${kind.format};base64,${bytes.toString('base64')}` : null
  } catch (error) {
    if (attempts > 1 && HELD.includes((error as NodeJS.ErrnoException).code ?? '')) {
      await wait(HELD_MS)
      return readPicture(file, attempts - 1)
    }
    console.warn('[system-wallpaper] picture not read:', error)
    return null
  }
}

const run = (runCommand: RunCommand, call: string, timeoutMs = TIMEOUT_MS) =>
  runWithClass(runCommand, nativeSource, `[ClassroomDesktopHost]::${call}`, { timeoutMs, maxOutputBytes: MAX_OUTPUT_BYTES })

function parse(output: string): unknown {
  try {
    return JSON.parse(output)
  } catch {
    return undefined
  }
}
