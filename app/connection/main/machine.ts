import { execPowerShellEncoded, SAY_UTF8 } from '../../desktop/main/power-shell'
import type { RunCommand } from '../../desktop/main/run-command'
import type { Settings } from '../../desktop/main/settings'
import { text } from '../../desktop/shared/read'

const DEVICE = 'desktopDevice'
const MARK = `${DEVICE}.machine`

/** PowerShell takes its time on an old PC that was just switched on, and nothing waits for it. */
const LONGEST_READ_MS = 120_000

/** What makers write who give their mainboards no number of their own. */
const NO_NUMBERS = ['03000200-0400-0500-0006-000700080009', '00020003-0004-0005-0006-000700080009', '12345678-1234-5678-90AB-CDDEEFAABBCC']

const READ_UUID = `${SAY_UTF8}
(Get-WmiObject Win32_ComputerSystemProduct).UUID`

/** The number of the PC's mainboard; empty where it has none of its own, or where nobody can read it. */
export async function readMachineMark({ platform, runCommand }: { platform: NodeJS.Platform; runCommand: RunCommand }): Promise<string> {
  if (platform !== 'win32') return ''
  try {
    const { output } = await execPowerShellEncoded(runCommand, READ_UUID, { timeoutMs: LONGEST_READ_MS })
    return ownNumber(output.toString('latin1'))
  } catch (error) {
    console.warn('[device] the mainboard’s number cannot be read:', error)
    return ''
  }
}

export function ownNumber(said: string): string {
  const uuid = /[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}/.exec(said.toUpperCase())?.[0] ?? ''
  const isSameAllOver = new Set(uuid.replace(/-/g, '').match(/../g)).size <= 1
  return isSameAllOver || NO_NUMBERS.includes(uuid) ? '' : uuid
}

/**
 * Tells a PC that was set up from the disk image of another one. The copy would else be the same device for the school, and
 * both would throw each other off the line.
 */
export function createMachineCheck({
  settings,
  readMark,
  leaveLogin,
  forgetDevice,
}: {
  settings: Pick<Settings, 'getSync' | 'setSync'>
  readMark: () => Promise<string>
  /** Ends the login that came along with the image, the pass phrase included. */
  leaveLogin: () => void
  /** Makes the next login that of a new device. */
  forgetDevice: () => void
}) {
  /** `isCopy`: whoever set the PC up says so, since it was copied before the client kept the mark. */
  return async ({ isCopy }: { isCopy: boolean }): Promise<void> => {
    const mark = await readMark()
    const known = text(settings.getSync(MARK))
    if (!isCopy) {
      if (!mark || mark === known) return
      if (!known) {
        settings.setSync(MARK, mark)
        return
      }
    }
    console.warn('[device] this PC was copied from another one: it gets an id of its own, and its class logs in anew')
    // Throws where nothing can be kept: the class would have to log in after each start.
    settings.setSync(`${DEVICE}.isCopy`, true)
    leaveLogin()
    forgetDevice()
    settings.setSync(DEVICE, { machine: mark })
  }
}
