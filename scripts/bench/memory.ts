import { readFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import type { Browser } from 'playwright-core'
import { prepareRoom, type RoomOptions } from '../../test/room'
import type { Row } from '../bench'
import { median } from './median'
import { pagesOf } from './processes'

export const memory = async (browser: Browser): Promise<Row> => ({
  name: 'Memory of the main process, logged in and idle',
  client: await idleMegabytes(browser, { loggedIn: true }),
  floor: await idleMegabytes(browser, { main: 'scripts/bench/empty-window.js' }),
  unit: 'MB',
  against: 'an empty window',
})

/** Everything that floats is a page that runs all day. */
export async function widgetMemory(browser: Browser): Promise<Row> {
  const classroom = await prepareRoom(browser, { loggedIn: true })
  await classroom.show()
  await classroom.school.connected()
  const shell = await classroom.page('dashboard-shell')
  const client = await grownMegabytes(async () => {
    await shell.evaluate(() => desktop.tell('open-leave-attendance-floating'))
    await shell.evaluate(() => desktop.tell('open-exam-countdown'))
    await Promise.all([classroom.page('leave-attendance-floating'), classroom.page('exam-countdown-floating')])
  })
  await classroom.close()

  const empty = await prepareRoom(browser, { main: 'scripts/bench/empty-banner.js' })
  await empty.show()
  const floor = await grownMegabytes(() => {
    for (const _ of [1, 2]) empty.client.process.send('open')
  })
  await empty.close()
  return {
    name: 'Memory of a widget, all day on the desktop',
    client: client / 2,
    floor: floor / 2,
    unit: 'MB',
    against: 'an empty window',
  }
}

/** How much more the pages take after something was opened. */
export async function grownMegabytes(open: () => unknown) {
  await wait(5000)
  const before = pagesMegabytes()
  await open()
  await wait(5000)
  return pagesMegabytes() - before
}

/** The memory of all processes that this one has started, but for the client. */
const pagesMegabytes = () => pagesOf(process.pid).reduce((sum, pid) => sum + residentMegabytes(pid), 0)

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
