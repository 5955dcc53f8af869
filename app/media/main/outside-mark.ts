import { writeFileSync } from 'node:fs'

/** Programs, and archives, which pass their mark on to the programs in them. */
const RUNS = /\.(exe|com|scr|pif|msi|bat|cmd|ps1|vbs|vbe|js|jse|wsf|hta|cpl|jar|reg|lnk|url|chm|msc|zip|rar|7z)$/i

/**
 * Marks a program as one from outside, as browsers do, so that Windows asks before it runs: a child may be the one who opens the
 * file. Documents go without the mark, since Office would neither print nor edit them.
 */
export function markFromOutside(path: string, platform: NodeJS.Platform): void {
  if (platform !== 'win32' || !RUNS.test(path)) return
  try {
    writeFileSync(`${path}:Zone.Identifier`, '[ZoneTransfer]\r\nZoneId=3\r\n')
  } catch (error) {
    console.warn('[download] a disk without room for marks:', error)
  }
}
