import { EventEmitter } from 'node:events'
import type * as Electron from 'electron'
import { readJson, writeWhole } from '../../app/desktop/main/files'
import type { OpenedThing } from '../control'
import { type Offered, refuseUnknown, refuseUnknownEvents } from './offered'
import { playedPlatform } from './played-platform'
import { afterReady, isReady } from './ready'
import { link } from './screen-link'

// The PC around the client: power, protected storage, other programs. Nothing here pretends to have done what it did not.

const power = new EventEmitter()
refuseUnknownEvents('powerMonitor', power, ['suspend', 'resume', 'lock-screen', 'unlock-screen'])
export const powerMonitor = refuseUnknown('powerMonitor', power)

/** Whether windows can be transparent: on Windows 7 people can switch that off. */
export const hasGlass = process.env.BROWSER_SHELL_GLASS !== 'off'
export const systemPreferences = refuseUnknown(
  'systemPreferences',
  // Only Windows has it.
  playedPlatform === 'win32' ? { isAeroGlassEnabled: () => hasGlass } : {},
)

const blockers = new Set<number>()
let nextBlocker = 0
const blocking = {
  start(_type: 'prevent-app-suspension' | 'prevent-display-sleep') {
    blockers.add(nextBlocker)
    return nextBlocker++
  },
  stop: (id: number) => void blockers.delete(id),
  isStarted: (id: number) => blockers.has(id),
}
export const powerSaveBlocker = refuseUnknown('powerSaveBlocker', blocking satisfies Offered<typeof blocking, Electron.PowerSaveBlocker>)

const SECRET = Buffer.from('v10')
/**
 * Protected storage, which only Windows has, and not before Electron is ready. Here the text is only turned around,
 * which hides nothing.
 */
const storage = {
  isEncryptionAvailable: () => playedPlatform === 'win32' && isReady(),
  encryptString(plain: string) {
    refuseSecrets()
    return Buffer.concat([SECRET, Buffer.from(plain).reverse()])
  },
  decryptString(secret: Buffer) {
    refuseSecrets()
    if (!secret.subarray(0, SECRET.length).equals(SECRET)) throw new Error('Error while decrypting the ciphertext')
    return Buffer.from(secret.subarray(SECRET.length)).reverse().toString()
  },
}
function refuseSecrets() {
  afterReady('safeStorage cannot be used before app is ready')
  if (!storage.isEncryptionAvailable()) throw new Error('Encryption is not available.')
}
export const safeStorage = refuseUnknown('safeStorage', storage satisfies Offered<typeof storage, Electron.SafeStorage>)

/** What the client asked of the PC, for tests; the screen shows it to people. */
export const opened: OpenedThing[] = []

function note(how: OpenedThing['how'], what: string, text: string) {
  opened.push({ how, what })
  link.tell('note', `${text}：${what}`)
}
const links = {
  /** Writes the link's details to its path as JSON, since nothing here could follow a real link. */
  writeShortcutLink(path: string, ...said: [Electron.ShortcutDetails] | ['create' | 'update' | 'replace', Electron.ShortcutDetails]) {
    const [operation, details] = said.length === 2 ? said : (['create', said[0]] as const)
    const before = readJson(path)
    if (operation !== 'create' && !before) return false
    try {
      writeWhole(path, JSON.stringify({ ...(operation === 'update' ? (before as object) : {}), ...details }))
      return true
    } catch {
      return false
    }
  },
  readShortcutLink(path: string) {
    const details = readJson(path)
    if (!details) throw new Error('Failed to read shortcut link')
    return details as Electron.ShortcutDetails
  },
}
const programs = {
  ...links,
  async openExternal(address: string) {
    note('openExternal', address, '在浏览器中打开')
  },
  async openPath(path: string) {
    note('openPath', path, '用默认程序打开')
    return ''
  },
  showItemInFolder(path: string) {
    note('showItemInFolder', path, '在文件夹中显示')
  },
}
export const shell = refuseUnknown('shell', programs satisfies Offered<typeof programs, Electron.Shell>)
