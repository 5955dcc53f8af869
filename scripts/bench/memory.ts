import { readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import type { Browser } from 'playwright-core'
import { prepareRoom, type RoomOptions } from '../../test/room'
import type { Row } from '../bench'
import { median } from './median'

export const memory = async (browser: Browser): Promise<Row> => ({
  name: 'Memory of the main process, logged in and idle',
  client: await idleMegabytes(browser, { loggedIn: true }),
  floor: await idleMegabytes(browser, { main: 'scripts/bench/empty-window.js' }),
  unit: 'MB',
  against: 'an empty window',
})

async function idleMegabytes(browser: Browser, options: RoomOptions) {
  const room = await prepareRoom(browser, options)
  await room.show()
  await wait(5000)
  const samples: number[] = []
  while (samples.length < 5) {
    samples.push(residentMegabytes(room.client.process.pid))
    await wait(500)
  }
  await room.close()
  return median(samples)
}

/** Linux only, as is the browser shell's use in practice. */
function residentMegabytes(pid?: number) {
  const [, kilobytes] = /^VmRSS:\s+(\d+) kB$/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8')) ?? []
  return Number(kilobytes) / 1024
}
