import { execPowerShellEncoded, SAY_UTF8 } from '../../desktop/main/power-shell'
import type { RunCommand } from '../../desktop/main/run-command'
import type { Settings } from '../../desktop/main/settings'
import { fields, text } from '../../desktop/shared/read'
import type { AuthData } from '../shared/auth'
import type { AuthSession } from './auth-session'

const DEVICE = 'desktopDevice'

/** PowerShell takes its time on an old PC that was just switched on, and nothing waits for it. */
const LONGEST_READ_MS = 120_000

/** Numbers that makers write into every mainboard if they give it none of its own. */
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

/** What the check does to the login when a PC turns out to be a copy. */
export interface CopiedLogin {
  classId: () => unknown
  /** Ends the login that came along with the disk. */
  leave: () => void
  /** Lets a login that was made on this PC go on as that of a new device. */
  renewDevice: () => void
  reconnect: () => void
}

/**
 * Recognizes a PC that was set up from the disk of another one. For the school, the copy would otherwise be the same device: both PCs
 * would throw each other off the line, and the answer devices of one room would be heard in the other.
 */
export function createMachine({
  settings,
  readMark,
  readAuthData,
  authSession,
  storageKey,
}: {
  settings: Pick<Settings, 'getSync' | 'setSync'>
  readMark: () => Promise<string>
  readAuthData: () => AuthData | null
  authSession: Pick<AuthSession, 'capture' | 'patch'>
  storageKey: (classId: unknown) => string
}) {
  const renewals: (() => void)[] = []
  let isKnown = false

  const stored = () => {
    const { machine, ownClass, isCopy } = fields(settings.getSync(DEVICE))
    return { mark: text(machine), ownClass: text(ownClass), isCopy: isCopy === true }
  }

  function classOfDisk(): string {
    const auth = readAuthData()
    return auth && !auth.madeBeforeCheck ? storageKey(auth.classId) : stored().ownClass
  }

  /**
   * Notes that the PC is a copy. `change` takes from the login what names the other PC. If the client is killed in between, all of it
   * is done again at the next start.
   */
  function becomeCopy({ mark, ownClass }: { mark?: string; ownClass: string }, change: () => void) {
    // Throws if the settings cannot be written: the class would have to log in after each start.
    settings.setSync(DEVICE, { ...fields(settings.getSync(DEVICE)), ownClass, isCopy: true })
    change()
    settings.setSync(DEVICE, { ...(mark && { machine: mark }), ownClass, isCopy: true })
  }

  /**
   * Call when a class is logged in. If it is not the class of a copied disk, the PC gets new names for the classroom too. The same
   * class may only have had its disk moved into another PC.
   */
  function follow(classId: unknown): void {
    if (!text(classId)) return
    const key = storageKey(classId)
    const { ownClass, isCopy } = stored()
    if (key === ownClass || !(isCopy || isKnown)) return
    if (isCopy) for (const renew of renewals) renew()
    const { isCopy: _done, ...device } = fields(settings.getSync(DEVICE))
    settings.setSync(DEVICE, { ...device, ownClass: key })
  }

  return {
    /** Whether the PC was checked. In the first seconds it was not: only the login itself can then say that it was made on this PC. */
    isKnown: () => isKnown,
    follow,
    /** Adds what a feature does when a copied PC has another class than that of its disk, or somebody has said that it is a copy. */
    renewOnCopy: (renew: () => void) => void renewals.push(renew),

    /** Call when whoever sets the PC up says that it was copied, before anybody is logged in. */
    takeForCopy(leave: () => void): void {
      console.warn('[device] this PC becomes a device of its own, and its class logs in anew')
      // Whichever class comes next, the answer devices are the other PC's: this one may have had its own class since it was copied.
      becomeCopy({ ownClass: '' }, leave)
    },

    async check(login: CopiedLogin): Promise<void> {
      const mark = await readMark()
      const { mark: before } = stored()
      const isLoginNew = readAuthData()?.madeBeforeCheck === true
      const isCopy = mark !== '' && before !== '' && mark !== before
      if (isCopy) {
        console.warn('[device] this PC was copied from another one: it gets an id of its own')
        becomeCopy({ mark, ownClass: classOfDisk() }, isLoginNew ? login.renewDevice : login.leave)
      } else if (mark && !before) settings.setSync(`${DEVICE}.machine`, mark)
      // Without its number nobody can say whether it is still the PC that had one.
      isKnown = mark !== '' || before === ''
      if (!isKnown) return
      if (isLoginNew) authSession.patch(authSession.capture(), { madeBeforeCheck: undefined })
      if (isCopy && isLoginNew) login.reconnect()
      follow(login.classId())
    },
  }
}

export type Machine = ReturnType<typeof createMachine>
