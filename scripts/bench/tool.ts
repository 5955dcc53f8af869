import { resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Browser } from 'playwright-core'
import { prepareRoom } from '../../test/room'
import type { Row } from '../bench'
import { median } from './median'
import { paintedAt } from './start'

const SWITCHES = 15
const PAGE = 'electronic-schedule.html'

/** From the press on a tool's name until its page shows something. */
export async function tool(browser: Browser): Promise<Row> {
  const room = await prepareRoom(browser, { loggedIn: true, args: ['--show-main-window'] })
  await room.show()
  await room.school.connected()
  const shell = await room.page('dashboard-shell')
  const frame = await (await shell.waitForSelector('#tool-iframe')).contentFrame()
  if (!frame) throw new Error('The main window has no frame for its tools')

  const open = async (entry: string, page: string) => {
    const pressedAt = await shell.evaluate((id) => {
      document.querySelector<HTMLElement>(`[data-v3-entry="${id}"]`)?.click()
      return performance.timeOrigin + performance.now()
    }, entry)
    await frame.waitForURL(`**/${page}`)
    return (await paintedAt(frame)) - pressedAt
  }
  await shell.getByRole('button', { name: '班级工具' }).click()
  const client: number[] = []
  while (client.length < SWITCHES) {
    await open('cadres', 'class-cadres.html')
    client.push(await open('schedule', PAGE))
  }

  const bare = await room.screen.context().newPage()
  const floor: number[] = []
  while (floor.length < SWITCHES) {
    await bare.goto(pathToFileURL(resolve('dist/app/renderer', PAGE)).href)
    floor.push((await paintedAt(bare.mainFrame())) - (await bare.evaluate(() => performance.timeOrigin)))
  }
  await room.close()
  return { name: 'Another tool in the main window', client: median(client), floor: median(floor), unit: 'ms', against: 'its bare page' }
}
