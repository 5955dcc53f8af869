import type { Browser } from 'playwright-core'
import { openScreenBrowser } from '../test/screen-browser'
import { broadcast } from './bench/broadcast'
import { classData } from './bench/class-data'
import { firstPicture } from './bench/first-picture'
import { frames } from './bench/frames'
import { homePage } from './bench/home-page'
import { login } from './bench/login'
import { longClassData } from './bench/long-class-data'
import { memory, widgetMemory } from './bench/memory'
import { papers } from './bench/papers'
import { questions } from './bench/questions'
import { quiz } from './bench/quiz'
import { reminders } from './bench/reminders'
import { request } from './bench/request'
import { start } from './bench/start'
import { tool } from './bench/tool'
import { noticeBoard } from './bench/wallpaper'
import { buildClient } from './build'

/** One line of the table: what the client takes, beside the least that it could take on this machine. */
export interface Row {
  name: string
  client: number
  floor: number
  unit: 'ms' | 'MB'
  /** What the floor is. */
  against: string
}

// Each feature that people wait for adds its own.
const measures: ((browser: Browser) => Promise<Row | Row[]>)[] = [
  start,
  login,
  broadcast,
  classData,
  tool,
  homePage,
  request,
  questions,
  quiz,
  papers,
  reminders,
  longClassData,
  firstPicture,
  frames,
  noticeBoard,
  memory,
  widgetMemory,
]

/** Prints medians, one after another so that none disturbs the next. */
export async function run() {
  await buildClient()
  const browser = await openScreenBrowser()
  const rows: Row[] = []
  for (const measure of measures) rows.push(...[await measure(browser)].flat())
  await browser.close()
  const width = Math.max(...rows.map(({ name }) => name.length))
  const line = (name: string, client: string, floor: string, against: string) =>
    console.log(`${name.padEnd(width)}${client.padStart(10)}${floor.padStart(10)}  ${against}`)
  line('', 'client', 'floor', '')
  for (const { name, client, floor, unit, against } of rows) line(name, `${show(client)} ${unit}`, `${show(floor)} ${unit}`, against)
}

const show = (value: number) => value.toFixed(value < 10 ? 2 : 0)
