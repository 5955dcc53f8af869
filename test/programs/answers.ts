import { applicationPrograms } from './applications'
import { foregroundPrograms } from './foreground'
import { countingPrograms } from './person-count'
import { printingPrograms } from './printers'
import { speechPrograms } from './speech'
import { startupPrograms } from './startup'
import { taskbarPrograms } from './taskbar'
import { wallpaperPrograms } from './wallpaper'

/** A program that the client started, as it was told what to do. */
export interface ProgramCall {
  /** Without `.exe`. */
  program: string
  args: string[]
  environment: Record<string, string | undefined>
  /** What PowerShell was told to run; empty for any other program. */
  script: string
  /** What came by its standard input so far. */
  input: string
  /** The same, line by line, until it ends: for programs that live on and answer again and again. */
  lines(): AsyncIterable<string>
}

/**
 * What a program says: its output alone, or with its errors and its code. Where the texts come one by one, the program ends
 * after the last.
 */
export type Said = string | { output?: string; errors?: string; code?: number } | AsyncIterable<string>

/** Undefined leaves the call to whoever else answers for this program. */
export type Answer = (call: ProgramCall) => Said | undefined | Promise<Said | undefined>

/** Answers by the names with which the client starts the programs. */
export type Programs = Record<string, Answer>

const obeys: Answer = () => ''
const fails =
  (errors: string): Answer =>
  () => ({ errors, code: 1 })

/** The programs for which no feature answers. */
const machine = (): Programs => ({
  'powershell.exe': fails('Nobody here knows this script'),
  'cmd.exe': obeys,
  'explorer.exe': obeys,
  'notepad.exe': obeys,
  'print.exe': obeys,
  'rundll32.exe': obeys,
  'shutdown.exe': obeys,
  'taskkill.exe': obeys,
  'Tavrel-Setup.exe': obeys,
  chcp: () => 'Active code page: 936\r\n',
  where: fails('INFO: Could not find files for the given pattern(s).'),
  wmic: () => 'Name\r\n',
  // No serial port.
  udevadm: () => '',
  lp: () => 'request id is classroom-1 (1 file(s))\n',
})

/** What the PC's programs know and keep, anew for each PC. A feature adds its own; the first that answers a call is heard. */
export const features: (() => Programs)[] = [
  speechPrograms,
  foregroundPrograms,
  countingPrograms,
  printingPrograms,
  startupPrograms,
  taskbarPrograms,
  wallpaperPrograms,
  applicationPrograms,
  machine,
]
