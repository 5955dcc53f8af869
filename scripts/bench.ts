import type { Browser } from 'playwright-core'
import { openScreenBrowser } from '../test/screen-browser'
import { aiAnswers, aiChats, aiPictures } from './bench/ai-assistant'
import { broadcast } from './bench/broadcast'
import { classData } from './bench/class-data'
import { classroomSession } from './bench/classroom-session'
import { firstPicture } from './bench/first-picture'
import { frames } from './bench/frames'
import { homePage } from './bench/home-page'
import { login } from './bench/login'
import { longClassData } from './bench/long-class-data'
import { memory, widgetMemory } from './bench/memory'
import { oldPc } from './bench/old-pc'
import { gradingPage, papers } from './bench/papers'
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
  /** In words, the least that the client is measured against. */
  against: string
}

// Each feature that people wait for adds its own. One is chosen by a part of its name.
const measures: Record<string, (browser: Browser) => Promise<Row | Row[]>> = {
  start,
  login,
  oldPc,
  broadcast,
  classData,
  tool,
  homePage,
  request,
  questions,
  aiAnswers,
  aiPictures,
  aiChats,
  quiz,
  papers,
  gradingPage,
  reminders,
  longClassData,
  firstPicture,
  frames,
  noticeBoard,
  memory,
  widgetMemory,
  classroomSession,
}

/** Prints medians, one after another so that none disturbs the next; with patterns, only of measures whose names hold one. */
export async function run(patterns: string[]) {
  const isAsked = (name: string) => patterns.some((pattern) => name.toLowerCase().includes(pattern.replaceAll('-', '').toLowerCase()))
  const chosen = Object.entries(measures).filter(([name]) => patterns.length === 0 || isAsked(name))
  if (chosen.length === 0) throw new Error(`There is no measure like ${patterns.join(' or ')}, but: ${Object.keys(measures).join(', ')}.`)
  await buildClient()
  const browser = await openScreenBrowser()
  printLine('client', 'floor')
  for (const [, measure] of chosen) {
    for (const { name, client, floor, unit, against } of [await measure(browser)].flat()) {
      printLine(`${show(client)} ${unit}`, `${show(floor)} ${unit}`, `${name}, beside ${against}`)
    }
  }
  await browser.close()
}

const printLine = (client: string, floor: string, what = '') =>
  console.log(`${client.padStart(10)}${floor.padStart(10)}  ${what}`.trimEnd())
const show = (value: number) => value.toFixed(value < 10 ? 2 : 0)
