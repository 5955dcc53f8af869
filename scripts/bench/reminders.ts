import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Browser } from 'playwright-core'
import { chinaClock } from '../../app/desktop/shared/china-time'
import { longestBlock, passTime, setClock } from '../../browser-shell/control'
import { startSchool } from '../../school/school'
import { prepareRoom } from '../../test/room'
import type { Row } from '../bench'
import { median } from './median'

const RULES = 10_000
const MINUTE = 60_000
const TURNS = 5

/** How late reminders come, and what a class with ten thousand of them does to everything else. */
export async function reminders(browser: Browser): Promise<Row[]> {
  const school = await startSchool()
  const content = '请同学们回到座位，准备好课本和学习用品，安静候课。'
  const add = (title: string, time: string) => school.reminders.add({ title, content, time })
  // Through the whole day, but for the minutes that are measured.
  const noon = Math.ceil(Date.now() / MINUTE) * MINUTE
  for (let rule = 0; rule < RULES; rule++) add(`提醒 ${rule}`, chinaClock(noon + (60 + (rule % 1200)) * MINUTE))
  const room = await prepareRoom(browser, { loggedIn: true, school })
  const { process } = room.client
  await room.show()
  await school.connected()
  await wait(3000)

  await longestBlock(process)
  await wait(1000)
  const quiet = await longestBlock(process)
  const folder = join(room.userData, 'local-recurring')
  const isKept = (title: string) =>
    existsSync(folder) &&
    readdirSync(folder).some((name) => name.endsWith('.rules') && readFileSync(join(folder, name), 'utf8').includes(title))
  const minutes = Array.from({ length: TURNS }, (_, turn) => noon + (turn + 1) * MINUTE)
  for (const [turn, minute] of minutes.entries()) add(`第${turn}次`, chinaClock(minute))
  while (!isKept(`第${TURNS - 1}次`)) await wait(200)
  const synchronized = await longestBlock(process)

  const late: number[] = []
  for (const [turn, minute] of minutes.entries()) {
    // The class has had its time for the one before.
    await passTime(process, MINUTE / 2)
    const from = performance.now() + 500
    await setClock(process, minute - 500 - Date.now() - (turn + 1) * (MINUTE / 2))
    const banner = await room.page('banner')
    await banner.getByText(content).waitFor()
    late.push(performance.now() - from)
    await banner.getByRole('button', { name: '关闭', exact: true }).click()
    await room.gone('banner')
  }
  await room.close()
  await school.stop()
  return [
    {
      name: 'A reminder on the screen after its minute began',
      client: median(late),
      floor: 1000,
      unit: 'ms',
      against: 'what a class notices',
    },
    { name: `Longest pause while ${RULES} reminders arrive`, client: synchronized, floor: quiet, unit: 'ms', against: 'a quiet second' },
  ]
}
