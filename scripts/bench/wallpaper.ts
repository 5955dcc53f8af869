import { setTimeout as wait } from 'node:timers/promises'
import type { Browser, Page } from 'playwright-core'
import { openWallpaper, richDay } from '../../test/wallpaper-day'
import type { Row } from '../bench'
import { changePaintedAt, frameMs } from './changes'
import { median } from './median'
import { busyMs } from './processes'

const MINUTE = 60_000
const TURNS = 20
const LESSONS = 40

/** What the class's notice board costs, which is there all day behind everything else. */
export async function noticeBoard(browser: Browser): Promise<Row[]> {
  const blank = await browser.newPage({ viewport: { width: 1920, height: 1080 } })
  await blank.evaluate(() => void setInterval(() => Object.assign(globalThis, { at: Date.now() }), 1000))
  const nothing = await busyMs(MINUTE)
  await blank.close()

  const page = await openWallpaper(browser, richDay(Date.now()))
  await page.locator('#coursesBody .row').first().waitFor()
  // The browser tidies up for a while after a page has come.
  await wait(20_000)
  const idle = await busyMs(MINUTE)
  const { lesson, frame } = await changeLessons(page)
  const turns = await turnPages(page)
  await page.close()
  return [
    { name: 'An idle wallpaper, of each minute', client: idle, floor: nothing, unit: 'ms', against: 'an empty page with a clock' },
    { name: 'A changed lesson until it is painted there', client: median(lesson), floor: median(frame), unit: 'ms', against: 'one frame' },
    {
      name: 'A page turned there by a PC six times slower',
      client: median(turns.client),
      floor: median(turns.floor),
      unit: 'ms',
      against: 'one frame',
    },
  ]
}

async function changeLessons(page: Page) {
  const [lesson, frame]: [number[], number[]] = [[], []]
  for (let change = 1; change <= LESSONS; change++) {
    const subject = `校本${change}`
    const painted = changePaintedAt(page.mainFrame(), 'coursesBody', subject)
    const from = await page.evaluate((name) => {
      const [, , , , changed] = wallpaper.day.data.courses ?? []
      if (changed) changed.subject = name
      wallpaper.refresh()
      return performance.timeOrigin + performance.now()
    }, subject)
    lesson.push((await painted) - from)
    frame.push(await frameMs(page.mainFrame(), 'schoolName'))
  }
  return { lesson, frame }
}

/** The longest that the picture stands still while notices give way to the next ones, which moves the cards below them. */
async function turnPages(page: Page) {
  const slow = await page.context().newCDPSession(page)
  await slow.send('Emulation.setCPUThrottlingRate', { rate: 6 })
  const [client, floor]: [number[], number[]] = [[], []]
  while (client.length < TURNS) {
    client.push(await longestFrame(page, true))
    floor.push(await longestFrame(page, false))
  }
  return { client, floor }
}

const longestFrame = (page: Page, isTurned: boolean) =>
  page.evaluate(async (turned) => {
    const now = Date.now
    const frame = () => new Promise<number>(requestAnimationFrame)
    let last = await frame()
    let longest = 0
    // The page's own tick finds that the time of every page is over.
    if (turned) {
      Date.now = () => now() + 300_000
    }
    const until = last + 1200
    while (last < until) {
      const next = await frame()
      longest = Math.max(longest, next - last)
      last = next
    }
    Date.now = now
    return longest
  }, isTurned)
