import type { Browser } from 'playwright-core'
import { openClassTool } from '../../test/main-window'
import { prepareRoom } from '../../test/room'
import type { Row } from '../bench'
import { changePaintedAt, frameMs } from './changes'
import { median } from './median'

const CHANGES = 40

/** How soon a class sees that the school has changed its timetable, which the client must ask the school for. */
export async function classData(browser: Browser): Promise<Row> {
  const room = await prepareRoom(browser, { loggedIn: true, args: ['--show-main-window'] })
  const { school } = room
  await room.show()
  await school.connected()
  const timetable = await openClassTool(room, '课程表')
  await timetable.getByText('道德与法治').first().waitFor()

  const client: number[] = []
  const answer: number[] = []
  const frame: number[] = []
  for (let change = 1; change <= CHANGES; change++) {
    const subject = `校本课程${change}`
    const painted = changePaintedAt(timetable, 'timetable', subject)
    // The page listens once it has answered this.
    await timetable.evaluate(() => {})
    const from = performance.timeOrigin + performance.now()
    school.timetable.change(2, '第五节', subject)
    client.push((await painted) - from)

    const asked = performance.now()
    const reply = await fetch(`${school.origin}/api/v2/schedules/course-schedules?classId=${school.classId}`, {
      headers: { Authorization: `Bearer ${school.passPhrase}` },
    })
    if (!reply.ok) throw new Error(`The school answered ${reply.status}`)
    await reply.json()
    answer.push(performance.now() - asked)
    frame.push(await frameMs(timetable, 'status'))
  }
  await room.close()
  return {
    name: 'A changed timetable until it is painted',
    client: median(client),
    floor: median(answer) + median(frame),
    unit: 'ms',
    against: "the school's answer and one frame",
  }
}
