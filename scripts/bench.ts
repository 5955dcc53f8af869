import type { Browser } from 'playwright-core'
import { openScreenBrowser } from '../test/screen-browser'
import { memory } from './bench/memory'
import { request } from './bench/request'
import { start } from './bench/start'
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
const measures: ((browser: Browser) => Promise<Row>)[] = [start, request, memory]

/** Prints medians, one after another so that none disturbs the next. */
export async function run() {
  await buildClient()
  const browser = await openScreenBrowser()
  const rows: Row[] = []
  for (const measure of measures) rows.push(await measure(browser))
  await browser.close()
  console.table(
    Object.fromEntries(
      rows.map(({ name, client, floor, unit, against }) => [
        name,
        { client: `${show(client)} ${unit}`, floor: `${show(floor)} ${unit}`, 'floor is': against },
      ]),
    ),
  )
}

const show = (value: number) => value.toFixed(value < 10 ? 2 : 0)
