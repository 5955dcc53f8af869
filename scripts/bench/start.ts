import type { Browser, Frame } from 'playwright-core'
import { prepareRoom, type RoomOptions } from '../../test/room'
import type { Row } from '../bench'
import { median } from './median'

const STARTS = 9

export const start = async (browser: Browser): Promise<Row> => ({
  name: 'Start until the login page is painted',
  client: await startMs(browser, 'login'),
  floor: await startMs(browser, 'empty-window', { main: 'scripts/bench/empty-window.js' }),
  unit: 'ms',
  against: 'an empty window',
})

async function startMs(browser: Browser, page: string, options?: RoomOptions) {
  const room = await prepareRoom(browser, options)
  await room.show()
  const times: number[] = []
  while (times.length < STARTS) {
    await room.restart()
    times.push((await paintedAt(await room.page(page))) - room.client.startedAt)
  }
  await room.close()
  return median(times)
}

/** When the page first showed something, by the clock that the processes share. */
export const paintedAt = (page: Frame) =>
  page.evaluate(
    () =>
      new Promise<number>((resolve) => {
        new PerformanceObserver((list) => {
          for (const { startTime } of list.getEntriesByName('first-contentful-paint')) resolve(performance.timeOrigin + startTime)
        }).observe({ type: 'paint', buffered: true })
      }),
  )
