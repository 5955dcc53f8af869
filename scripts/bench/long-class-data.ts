import { setTimeout as wait } from 'node:timers/promises'
import type { Browser } from 'playwright-core'
import { longestBlock } from '../../browser-shell/control'
import { startSchool } from '../../school/school'
import { openHomePage } from '../../test/main-window'
import { prepareRoom } from '../../test/room'
import type { Row } from '../bench'

const ROWS = 10_000
const WORDS = '请同学们回到座位，准备好课本和学习用品，安静候课。'.repeat(8)
/** By the routes from which the home page and the wallpaper have their lists. */
const LISTS = [
  'schedules/course-schedules',
  'homework',
  'student-homework',
  'class-todos',
  'broadcasts/desktop-notices',
  'student-praise',
  'class-cadres',
  'students',
]

/** What a school that sends far too much does to everything else. */
export async function longClassData(browser: Browser): Promise<Row> {
  const school = await startSchool()
  const data = Array.from({ length: ROWS }, (_, id) => ({ id, title: WORDS, content: WORDS }))
  for (const route of LISTS) school.fail(route, { status: 200, body: { success: true, data } })
  const room = await prepareRoom(browser, { loggedIn: true, school, args: ['--show-main-window'] })
  const { process } = room.client
  await room.show()
  await longestBlock(process)
  await openHomePage(room)
  // Read, shown, and written a second later.
  await wait(8000)
  const client = await longestBlock(process)
  await wait(1000)
  const floor = await longestBlock(process)
  await room.close()
  await school.stop()
  return { name: `Longest pause while ${ROWS} rows of each kind arrive`, client, floor, unit: 'ms', against: 'a quiet second' }
}
