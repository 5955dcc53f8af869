/*
 * Describes the PC from what the operating system reports, and derives a short serial number from
 * its name, network address and platform. Nothing is stored: the same three values give the same
 * number again, and a change in one of them gives another.
 */
import { createHash } from 'node:crypto'
import type { networkInterfaces } from 'node:os'
import type { DeviceInfo } from '../shared/device-channels'

export interface DeviceInfoNeeds {
  /** Node's `os` module. */
  os: { hostname(): string; release(): string; type(): string; arch(): string; networkInterfaces: typeof networkInterfaces }
  platform: NodeJS.Platform
}

/** The classroom's PC in words that a caretaker can compare with the sticker on it. */
export function getDeviceInfo({ os, platform }: DeviceInfoNeeds): DeviceInfo {
  const computerName = os.hostname()
  const addresses = Object.values(os.networkInterfaces()).flatMap((found) => found ?? [])
  const macAddress = addresses.find(({ family, internal }) => family === 'IPv4' && !internal)?.address ?? 'unknown'
  // Twelve hex digits make three groups of four, as in `GBXT-0A1B-2C3D-4E5F`.
  const digest = createHash('md5').update([computerName, macAddress, platform].join('-')).digest('hex').slice(0, 12).toUpperCase()
  return {
    computerName,
    macAddress,
    osInfo: { platform, release: os.release(), type: os.type(), arch: os.arch() },
    serialNumber: ['GBXT', ...(digest.match(/.{4}/g) ?? [])].join('-'),
  }
}
