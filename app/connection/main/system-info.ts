import type { Settings } from '../../desktop/main/settings'
import { text } from '../../desktop/shared/read'

/** How the PC describes itself to the school. */
export type DesktopClientSystemInfo = {
  osPlatform: string
  osName: string
  osVersion: string
  osDistro: string
  osArch: string
  clientVersion: string
  updateChannel: string
  hostname: string
}

export interface SystemInfoNeeds {
  platform: NodeJS.Platform
  /** Node's `os` module. */
  os: { hostname(): string; release(): string; type(): string; arch(): string }
  version: string
  settings: Pick<Settings, 'getSync'>
  environment: Readonly<Record<string, string | undefined>>
  /** Throws when there is no such file. */
  readText: (path: string) => string
}

const OS_RELEASE_FILES = ['/etc/os-release', '/usr/lib/os-release']

/** In this order: the Kylin and UOS systems of schools also name what they descend from. */
const LINUX_NAMES: [RegExp, string][] = [
  [/kylin|麒麟/, 'kylin'],
  [/uos|uniontech|统信/, 'uos'],
  [/deepin/, 'deepin'],
]

export function createSystemInfo({ platform, os, version, settings, environment, readText }: SystemInfoNeeds) {
  function parseOsReleaseFile(): Record<string, string> {
    if (platform !== 'linux') return {}
    for (const path of OS_RELEASE_FILES) {
      try {
        const lines = readText(path).matchAll(/^([A-Z0-9_]+)=(.*?)\r?$/gm)
        return Object.fromEntries([...lines].map(([, name, value = '']) => [name, value.replace(/^"|"$/g, '')]))
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') console.warn('[system] read os-release failed:', error)
      }
    }
    return {}
  }

  function detectDesktopOsName({ ID, NAME, PRETTY_NAME }: Record<string, string>): string {
    const description = [ID, NAME, PRETTY_NAME, os.type(), platform].join(' ').toLowerCase()
    const named = LINUX_NAMES.find(([pattern]) => pattern.test(description))
    if (named) return named[1]
    return platform === 'win32' ? 'windows' : platform === 'darwin' ? 'macos' : platform
  }

  return {
    getDesktopClientSystemInfo(): DesktopClientSystemInfo {
      const release = parseOsReleaseFile()
      const isLinux = platform === 'linux'
      return {
        osPlatform: platform === 'win32' ? 'windows' : platform,
        osName: detectDesktopOsName(release),
        osVersion: release.VERSION_ID || release.VERSION || os.release(),
        osDistro: isLinux ? release.PRETTY_NAME || release.NAME || release.ID || 'linux' : os.type(),
        osArch: os.arch(),
        clientVersion: version,
        updateChannel: environment.DESKTOP_UPDATE_CHANNEL || text(settings.getSync('desktopUpdate.channel')) || 'stable',
        hostname: os.hostname(),
      }
    },
  }
}

export type SystemInfo = ReturnType<typeof createSystemInfo>
