/*
 * Checks which network address describes the PC and that a serial number of the same form comes
 * out with or without one.
 */
import assert from 'node:assert/strict'
import type { networkInterfaces } from 'node:os'
import { test } from 'node:test'
import { getDeviceInfo } from './device-info'

test('a PC is known by its address in the school’s network, and has a number without one', () => {
  const describe = (interfaces: object) =>
    getDeviceInfo({
      platform: 'win32',
      os: {
        hostname: () => 'ROOM-302',
        release: () => '10.0',
        type: () => 'Windows_NT',
        arch: () => 'x64',
        networkInterfaces: () => interfaces as ReturnType<typeof networkInterfaces>,
      },
    })
  const loopback = { family: 'IPv4', internal: true, address: '127.0.0.1' }
  const cable = { family: 'IPv4', internal: false, address: '10.3.0.2' }
  // The IPv6 entry stands before the IPv4 one and `wlan` has no list, so both must be passed over.
  const inSchool = describe({ lo: [loopback], cable: [{ ...cable, family: 'IPv6', address: 'fe80::1' }, cable], wlan: undefined })
  const alone = describe({ lo: [loopback] })
  assert.deepEqual([inSchool.macAddress, alone.macAddress], ['10.3.0.2', 'unknown'])
  for (const { serialNumber } of [inSchool, alone]) assert.match(serialNumber, /^GBXT(-[0-9A-F]{4}){3}$/)
  // Name and platform are the same in both, so the address alone makes the difference.
  assert.notEqual(inSchool.serialNumber, alone.serialNumber)
})
