import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Browser } from 'playwright-core'
import { openClassTool, openHomePage } from '../../test/main-window'
import { prepareRoom } from '../../test/room'
import type { Row } from '../bench'
import { changePaintedAt, frameMs } from './changes'
import { median } from './median'
import { paintedAt } from './start'

const OPENINGS = 15
const TODOS = 40

/** How soon the class sees its day, and something new to do. */
export async function homePage(browser: Browser): Promise<Row[]> {
  const room = await prepareRoom(browser, { loggedIn: true, args: ['--show-main-window'] })
  await room.screen.context().addInitScript(noteLessons)
  await room.show()
  await room.school.connected()
  const shell = await room.page('dashboard-shell')
  // On a Sunday too there is a lesson to look at.
  room.school.timetable.beginLesson()

  const opened: number[] = []
  while (opened.length < OPENINGS) {
    await openClassTool(room, '班干部')
    const pressedAt = await shell.evaluate(() => {
      document.querySelector<HTMLElement>('#v3-primary button')?.click()
      return performance.timeOrigin + performance.now()
    })
    const home = await openHomePage(room)
    opened.push((await (await home.waitForFunction(() => globalThis.lessonsPaintedAt)).jsonValue()) - pressedAt)
  }
  const size = await (await openHomePage(room)).evaluate(() => ({ width: innerWidth, height: innerHeight }))
  const bare = await room.screen.context().newPage()
  await bare.setViewportSize(size)
  const bareOpened: number[] = []
  while (bareOpened.length < OPENINGS) {
    await bare.goto(pathToFileURL(resolve('dist/app/renderer/welcome.html')).href)
    bareOpened.push((await paintedAt(bare.mainFrame())) - (await bare.evaluate(() => performance.timeOrigin)))
  }
  await bare.close()

  const home = await openHomePage(room)
  const heard: number[] = []
  const frame: number[] = []
  while (heard.length < TODOS) {
    const title = `第${heard.length + 1}件事`
    const painted = changePaintedAt(home, 'todoList', title)
    // The page listens once it has answered this.
    await home.evaluate(() => {})
    const from = performance.timeOrigin + performance.now()
    room.school.todos.add({ title })
    heard.push((await painted) - from)
    frame.push(await frameMs(home, 'schoolName'))
  }
  await room.close()
  return [
    {
      name: "The home page with the day's lessons",
      client: median(opened),
      floor: median(bareOpened),
      unit: 'ms',
      against: 'its bare page',
    },
    { name: 'A new to-do until it is painted there', client: median(heard), floor: median(frame), unit: 'ms', against: 'one frame' },
  ]
}

declare global {
  var lessonsPaintedAt: number
}

/** Runs in every page. Processes share the clock. */
export function noteLessons() {
  const watch = new MutationObserver(() => {
    if (!document.querySelector('#courseList b')) return
    watch.disconnect()
    requestAnimationFrame(() =>
      setTimeout(() => {
        globalThis.lessonsPaintedAt = performance.timeOrigin + performance.now()
        console.debug(`The lessons painted at ${lessonsPaintedAt}`)
      }),
    )
  })
  watch.observe(document, { subtree: true, childList: true })
}
