import { setTimeout as wait } from 'node:timers/promises'
import type { Browser, Page } from 'playwright-core'
import { openClassTool } from '../../test/main-window'
import type { Row } from '../bench'
import { openRoom } from './broadcast'
import { median } from './median'
import { busyMs } from './processes'
import { openSessionPage, type SessionPage } from './session-page'

const MINUTE = 60_000
const TASK = '按老师安排完成本节任务，保持安静，独立思考。'
const OPENINGS = 15
const TURNS = 15

/** What it costs to listen to a class, which a PC does for hours beside all else. */
export async function classroomSession(browser: Browser): Promise<Row[]> {
  const floor = await costOf(await openBarePage(browser))
  const silent = await costOf((await openSessionPage(browser, { isSilent: true })).page)
  const visible = await costOf((await openSessionPage(browser)).page)
  const against = 'a bare page that reads the microphone'
  return [
    { name: 'A silent session, of each minute', client: silent, floor, unit: 'ms', against },
    { name: '… before the class', client: visible, floor, unit: 'ms', against },
    ...(await eightHours(browser)),
    await wholeCurve(browser),
    await openingSession(browser),
  ]
}

async function costOf(page: Page): Promise<number> {
  // The browser tidies up for a while after a page has come.
  await wait(20_000)
  const busy = await busyMs(MINUTE)
  await page.close()
  return busy
}

/** Does no more than to look at the sound four times a second. */
async function openBarePage(browser: Browser): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1920, height: 1080 } })
  await page.goto('file:///')
  await page.evaluate(async () => {
    const context = new AudioContext({ latencyHint: 'playback' })
    const analyser = new AnalyserNode(context, { fftSize: 2048 })
    const samples = new Float32Array(2048)
    const raw = { autoGainControl: false, echoCancellation: false, noiseSuppression: false }
    context.createMediaStreamSource(await navigator.mediaDevices.getUserMedia({ audio: raw })).connect(analyser)
    setInterval(() => analyser.getFloatTimeDomainData(samples), 250)
  })
  return page
}

/** A session that nobody ends. */
async function eightHours(browser: Browser): Promise<Row[]> {
  const session = await openSessionPage(browser, { hasClock: true })
  await session.pass(10)
  const [young, youngMinute] = [await heapMegabytes(session), await minuteOf(session)]
  await session.pass(8 * 60)
  const [old, oldMinute] = [await heapMegabytes(session), await minuteOf(session)]
  await session.page.close()
  const against = 'after ten minutes'
  return [
    { name: 'Memory of a session after eight hours', client: old, floor: young, unit: 'MB', against },
    { name: 'A minute of it, as fast as it can go by', client: oldMinute, floor: youngMinute, unit: 'ms', against },
  ]
}

async function heapMegabytes({ page }: SessionPage): Promise<number> {
  const inspector = await page.context().newCDPSession(page)
  await inspector.send('HeapProfiler.collectGarbage')
  const { usedSize } = await inspector.send('Runtime.getHeapUsage')
  await inspector.detach()
  return usedSize / 2 ** 20
}

async function minuteOf(session: SessionPage): Promise<number> {
  const times: number[] = []
  while (times.length < TURNS) {
    const from = performance.now()
    await session.pass(1)
    times.push(performance.now() - from)
  }
  return median(times)
}

/** How long the page computes to draw two hours of sound on a PC six times slower. */
async function wholeCurve(browser: Browser): Promise<Row> {
  const { page } = await openSessionPage(browser, { heardMinutes: 120 })
  await wait(3000)
  const inspector = await page.context().newCDPSession(page)
  await inspector.send('Emulation.setCPUThrottlingRate', { rate: 6 })
  const times: number[] = []
  while (times.length < TURNS) {
    times.push(
      await page.evaluate(() => {
        const from = performance.now()
        dispatchEvent(new Event('resize'))
        return performance.now() - from
      }),
    )
    await wait(100)
  }
  await page.close()
  return {
    name: 'Two hours of its curve drawn by a PC six times slower',
    client: median(times),
    floor: 1000 / 60,
    unit: 'ms',
    against: 'one frame',
  }
}

async function openingSession(browser: Browser): Promise<Row> {
  const classroom = await openRoom(browser, { loggedIn: true, args: ['--show-main-window'] })
  await classroom.room.school.connected()
  const empty = await openRoom(browser, { main: 'scripts/bench/empty-banner.js' })
  const launcher = await openClassTool(classroom.room, '自习', '课堂应用')
  const [client, floor]: [number[], number[]] = [[], []]
  while (client.length < OPENINGS) {
    client.push(await classroom.opening(TASK, () => void launcher.evaluate(() => void desktop.ask('v2-open-classroom', 'study'))))
    await (await classroom.room.page('classroom-mode')).getByRole('button', { name: '结束自习' }).click()
    await classroom.room.gone('classroom-mode')
    floor.push(await empty.opening('Empty', () => empty.room.client.process.send('open over the whole screen')))
    empty.room.client.process.send('close')
    await empty.room.gone('empty-window')
  }
  await Promise.all([classroom.room.close(), empty.room.close()])
  return {
    name: '自习 until it is painted',
    client: median(client),
    floor: median(floor),
    unit: 'ms',
    against: 'an empty window of its size',
  }
}
