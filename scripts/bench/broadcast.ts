import { EventEmitter, once } from 'node:events'
import type { Browser } from 'playwright-core'
import { prepareRoom, type RoomOptions } from '../../test/room'
import type { Row } from '../bench'
import { quantile } from './median'

const BROADCASTS = 40
const TEXT = '下午第二节改上体育，请带好跳绳'

/** How soon a class sees what the school's gateway sends. */
export async function broadcast(browser: Browser): Promise<Row[]> {
  const classroom = await openRoom(browser, { loggedIn: true })
  await classroom.room.school.connected()
  const empty = await openRoom(browser, { main: 'scripts/bench/empty-banner.js' })

  const client: number[] = []
  const floor: number[] = []
  // In turns, so that whatever else the machine does slows down both.
  while (client.length < BROADCASTS) {
    client.push(await classroom.opening(TEXT, () => classroom.room.school.broadcasts.send({ content: TEXT })))
    const banner = await classroom.room.page('banner')
    await banner.getByRole('button', { name: '关闭', exact: true }).click()
    await classroom.room.gone('banner')
    floor.push(await empty.opening('Empty', () => empty.room.client.process.send('open')))
    empty.room.client.process.send('close')
    await empty.room.gone('empty-window')
  }
  await Promise.all([classroom.room.close(), empty.room.close()])

  const row = (name: string, part: number): Row => ({
    name,
    client: quantile(client, part),
    floor: quantile(floor, part),
    unit: 'ms',
    against: 'an empty window of its size',
  })
  return [row('A broadcast until its banner is painted', 0.5), row('… 95 of 100', 0.95)]
}

/** A classroom that tells when a text was painted. */
export async function openRoom(browser: Browser, options: RoomOptions) {
  const room = await prepareRoom(browser, options)
  const painted = new EventEmitter()
  await room.screen.context().exposeFunction('notePaint', (text: string, at: number) => painted.emit(text, at))
  await room.screen.context().addInitScript(watchPaint)
  await room.show()
  return {
    room,
    /** How long it takes from now until a text is seen that `open` brings to the screen. */
    async opening(text: string, open: () => void) {
      const seen = once(painted, text)
      const from = performance.timeOrigin + performance.now()
      open()
      const [at] = await seen
      return at - from
    },
  }
}

declare const notePaint: (text: string, at: number) => void

/** Runs in every page. Processes share the clock. */
function watchPaint() {
  new PerformanceObserver((list) => {
    for (const { element, startTime } of list.getEntries() as (PerformanceEntry & { element?: Element })[]) {
      if (element?.childElementCount === 0) notePaint(element.textContent?.trim() ?? '', performance.timeOrigin + startTime)
    }
  }).observe({ type: 'largest-contentful-paint', buffered: true })
}
