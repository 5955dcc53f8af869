import type { Browser, Page } from 'playwright-core'
import { prepareRoom } from '../../test/room'
import type { Row } from '../bench'
import { median } from './median'

const ROOMS = 3
const LOOKS = 5

/** How long a teacher waits who looks into the room: the first one of the day, and those for whom the camera comes on again. */
export async function firstPicture(browser: Browser): Promise<Row[]> {
  const first: number[] = []
  const later: number[] = []
  while (first.length < ROOMS) {
    const room = await prepareRoom(browser, { loggedIn: true })
    await room.show()
    await room.page('teacher-link')
    const desk = await room.screen.context().newPage()
    await desk.goto(room.school.deskUrl)
    await desk.getByText('三年级二班教室在线').waitFor()
    await desk.getByRole('button', { name: '教室电脑', exact: true }).click()
    await desk.getByRole('group', { name: '教室电脑' }).getByRole('button', { name: '看教室', exact: true }).click()
    first.push(await look(desk))
    for (let turn = 0; turn < LOOKS; turn++) {
      await desk.getByRole('button', { name: '停止观看' }).click()
      await desk.getByRole('button', { name: '关闭摄像头' }).click()
      later.push(await look(desk))
    }
    await room.close()
  }
  const row = (name: string, times: number[]): Row => ({
    name,
    client: median(times),
    floor: 1000,
    unit: 'ms',
    against: 'what a teacher waits for',
  })
  return [row("A teacher's first picture of the room after the login", first), row('… whenever the camera was off', later)]
}

async function look(desk: Page): Promise<number> {
  await desk.getByRole('button', { name: '看教室', exact: true }).last().click()
  const told = await desk.getByText(/首帧 \d+/).textContent()
  return Number(/\d+/.exec(told ?? '')?.[0])
}
